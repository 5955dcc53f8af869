import type { AreaId, ToolOpening } from './feature-page'
import { tools } from './tools'

/** Shows a tool; the other fields say what the tool's page opens first. */
export type ToolEntry = ToolOpening & { id: string; label: string; tool: string }

/** Opens a window of its own, by a message to the main process. */
export type ActionEntry = { id: string; label: string; action: 'open-voice-call' }

export type NavigationEntry = ToolEntry | ActionEntry
export type NavigationArea = { id: string; label: string; icon: string; items: readonly [NavigationEntry, ...NavigationEntry[]] }

/** An area with all tools that want a place in it. */
const area = (id: AreaId, label: string, icon: string): NavigationArea => {
  const items = tools
    .flatMap((tool) => tool.entries.map((entry) => ({ ...entry, tool: tool.id, id: entry.id ?? tool.id })))
    .filter((entry) => entry.area === id)
    .sort((one, other) => one.place - other.place)
    .map(({ area: _area, place: _place, ...entry }): ToolEntry => entry)
  return { id, label, icon, items: items as [ToolEntry, ...ToolEntry[]] }
}

/** The way through the class's tools. The first entry of an area is the one it opens with. */
export const V3NavigationConfig: readonly NavigationArea[] = [
  area('overview', '教室首页', 'home'),
  area('receive', '广播接收', 'broadcast'),
  area('recurring', '定时播放', 'clock'),
  area('classroom', '课堂应用', 'monitor'),
  area('tools', '班级工具', 'tools'),
  area('contact', '联系老师', 'message'),
  { id: 'call', label: '拨打老师', icon: 'call', items: [{ id: 'call', label: '拨打老师', action: 'open-voice-call' }] },
  area('settings', '设置中心', 'settings'),
]
