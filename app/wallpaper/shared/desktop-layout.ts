import { type Lesson, lessonState } from '../../class-data/shared/lessons'
import { chinaDate } from '../../desktop/shared/china-time'
import { type Fields, fields, firstText, list, number, text } from '../../desktop/shared/read'
import { bigTextDisplayText } from '../../display-settings/shared/big-text'
import { CARDS, MODULES, type ModuleId, SIDE_MODULES, type SideModuleId } from '../../display-settings/shared/desktop-modules'
import { type DynamicDesktopSettings, normalizeSettings } from '../../display-settings/shared/desktop-settings'

export type ModuleState = 'ready' | 'unavailable' | 'unconfigured' | 'partial'

export type DynamicDesktopLayout = {
  visible: Record<ModuleId, boolean>
  content: Record<ModuleId, boolean>
  /** What a module says while it has nothing to show. */
  emptyMessages: Partial<Record<ModuleId, string>>
  /** The visible small cards, the preferred ones first. */
  side: SideModuleId[]
}

/** Which modules the wallpaper shows. */
export function desktopLayout(snapshot: unknown): DynamicDesktopLayout {
  const { preferences, data, authenticated } = fields(snapshot)
  const settings = normalizeSettings(preferences)
  const content = byModule((id) => hasContent(id, fields(data), settings))
  const visible = byModule((id) => settings.modules[id] && (content[id] || showsEmpty(id, settings)))
  const emptyMessages: DynamicDesktopLayout['emptyMessages'] = byModule((id) =>
    authenticated === false ? '请先登录并绑定班级' : emptyMessage(id, moduleState(id, fields(snapshot))),
  )
  delete emptyMessages.bigText
  const side = [...new Set([...settings.sideModules, ...SIDE_MODULES])].filter((id) => visible[id])
  return { visible, content, emptyMessages, side }
}

/** Whether the wallpaper gives way to a lesson, and if so, whether a question stays. */
export function displayState(snapshot: unknown, at: number): 'full' | 'question' | 'hidden' {
  const { preferences, date, data } = fields(snapshot)
  const settings = normalizeSettings(preferences)
  if (settings.displayMode !== 'break_only' || date !== chinaDate(at)) return 'full'
  const { classPeriods, courses, questions } = fields(data)
  const lessons = list(classPeriods ?? courses).map(
    (row): Pick<Lesson, 'start' | 'end'> => ({
      start: firstText(row, 'start'),
      end: firstText(row, 'end'),
    }),
  )
  if (!lessonState(lessons, at).current) return 'full'
  return settings.modules.questions && questions ? 'question' : 'hidden'
}

function hasContent(id: ModuleId, data: Fields, settings: DynamicDesktopSettings): boolean {
  switch (id) {
    case 'clock':
    case 'safety':
      return true
    case 'bigText':
      return bigTextDisplayText(settings.bigText) !== ''
    case 'seats':
    case 'questions':
    case 'countdown':
      return Boolean(data[id])
    case 'weather':
    case 'quote':
      return text(data[id]) !== ''
    case 'ranking':
    case 'schoolRanking':
      return list(data[id]).some((row) => Math.abs(number(fields(row).points)) > 0)
    case 'duty':
      return list(data.duty).length > 0 || text(data.dutyLeader) !== ''
    case 'leaves':
      return list(data.leaves).length + list(data.absences).length > 0
    default:
      return list(data[id]).length > 0
  }
}

/** A ranking without points says nothing, even where the teacher gave it a place. */
function showsEmpty(id: ModuleId, { moduleDisplayMode, layoutMode }: DynamicDesktopSettings): boolean {
  if (id === 'bigText') return false
  return moduleDisplayMode === 'selected' || (layoutMode === 'custom' && id !== 'ranking' && id !== 'schoolRanking')
}

function moduleState(id: ModuleId, { moduleStates, unavailable }: Fields): unknown {
  const isMissing = list(unavailable).some((key) => CARDS[id].needs?.some((needed) => needed === key))
  return fields(moduleStates)[id] ?? (isMissing ? 'unavailable' : 'ready')
}

function emptyMessage(id: ModuleId, state: unknown): string {
  const { data = '数据', nothing = '暂无数据' } = CARDS[id]
  if (state === 'unavailable') return `${data}待同步`
  if (state === 'unconfigured') return '请先设置倒计时事项、日期和时间'
  return id === 'notices' && state === 'partial' ? '学校通知待同步' : nothing
}

function byModule<Value>(value: (id: ModuleId) => Value): Record<ModuleId, Value> {
  return Object.fromEntries(MODULES.map(({ id }) => [id, value(id)])) as Record<ModuleId, Value>
}
