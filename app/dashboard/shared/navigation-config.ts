import type { ToolId } from './tools'

/** Shows a tool; the other fields say what the tool's page opens first. */
export type ToolEntry = {
  id: string
  label: string
  tool: ToolId
  /** A tab of the inbox. */
  broadcastTab?: string
  /** What the classroom launcher shows, or which tab of the attendance tool. */
  mode?: string
  /** A category of the settings, and a group within it. */
  category?: string
  group?: string
}

/** Opens a window of its own, by a message to the main process. */
export type ActionEntry = { id: string; label: string; action: 'open-voice-call' }

export type NavigationEntry = ToolEntry | ActionEntry
export type NavigationArea = { id: string; label: string; icon: string; items: readonly [NavigationEntry, ...NavigationEntry[]] }

const inbox = (id: string, label: string): ToolEntry => ({ id, label, tool: 'home', broadcastTab: id })
const playback = (id: string, label: string): ToolEntry => ({ id, label, tool: 'settings', category: 'localRecurringTab', group: id })
const classroom = (mode: string, label: string, id = mode): ToolEntry => ({ id, label, tool: 'classroomLauncher', mode })
const tool = (id: ToolId, label: string): ToolEntry => ({ id, label, tool: id })

/** The way through the class's tools. The first entry of an area is the one it opens with. */
export const V3NavigationConfig: readonly NavigationArea[] = [
  { id: 'overview', label: '教室首页', icon: 'home', items: [{ id: 'overview', label: '班级概况', tool: 'welcome' }] },
  {
    id: 'receive',
    label: '广播接收',
    icon: 'broadcast',
    items: [
      inbox('realtime-broadcast', '实时广播'),
      inbox('message-filter', '消息筛选'),
      inbox('printer-settings', '打印设置'),
      inbox('download-settings', '下载设置'),
      inbox('device-info', '设备信息'),
    ],
  },
  {
    id: 'recurring',
    label: '定时播放',
    icon: 'clock',
    items: [
      playback('custom', '新建广播'),
      playback('audio', '本地音频'),
      playback('builtin', '系统内设'),
      playback('tasks', '任务管理'),
      playback('modules', '执行开关'),
    ],
  },
  {
    id: 'classroom',
    label: '课堂应用',
    icon: 'monitor',
    items: [
      classroom('reading', '早读'),
      classroom('noon', '午读'),
      classroom('study', '自习'),
      tool('exam', '考试大屏'),
      tool('quiz', '无线作答'),
      tool('dailyQuestion', '每日一练'),
      { id: 'paperGrading', label: '作业批改 / 收集', tool: 'aiGrading' },
      tool('ai', 'AI助手'),
    ],
  },
  {
    id: 'tools',
    label: '班级工具',
    icon: 'tools',
    items: [
      tool('homework', '收作业'),
      tool('attendance', '考勤记录'),
      classroom('attendance', '智能考勤', 'smart-attendance'),
      tool('violations', '违纪登记'),
      tool('points', '学生积分'),
      tool('dataCollection', '数据收集'),
      tool('schedule', '课程表'),
      tool('duty', '值日生表'),
      tool('seats', '座位表'),
      tool('cadres', '班干部'),
    ],
  },
  { id: 'contact', label: '联系老师', icon: 'message', items: [tool('contact', '联系老师')] },
  { id: 'call', label: '拨打老师', icon: 'call', items: [{ id: 'call', label: '拨打老师', action: 'open-voice-call' }] },
  { id: 'settings', label: '设置中心', icon: 'settings', items: [tool('settings', '设置分类')] },
]
