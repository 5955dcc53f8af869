import { courseState, type TodayCourse } from '../../class-data/shared/courses'
import { chinaDate } from '../../desktop/shared/china-time'
import { type Fields, fields, firstText, list, number, text } from '../../desktop/shared/read'
import { bigTextDisplayText } from './big-text'
import { MODULES, type ModuleId, SIDE_MODULES, type SideModuleId } from './desktop-modules'
import { type DynamicDesktopSettings, normalizeSettings } from './desktop-settings'

export type ModuleState = 'ready' | 'unavailable' | 'unconfigured' | 'partial'

export type DynamicDesktopLayout = {
  visible: Record<ModuleId, boolean>
  content: Record<ModuleId, boolean>
  /** What a module says while it has nothing to show. */
  emptyMessages: Partial<Record<ModuleId, string>>
  /** The visible small cards, the preferred ones first. */
  side: SideModuleId[]
}

/** How a module is called when its data is not there, what it says when there is none, and the data it needs. */
const WORDS: Partial<Record<ModuleId, { label: string; empty: string; needs?: readonly string[] }>> = {
  courses: { label: '课表', empty: '今日暂无课程安排', needs: ['courses', 'periods'] },
  questions: { label: '课堂题目', empty: '等待教师发送题目' },
  homework: { label: '作业', empty: '暂无作业', needs: ['homework'] },
  missingHomework: { label: '未交作业名单', empty: '暂无已登记的欠交学生', needs: ['studentHomework', 'students'] },
  ranking: { label: '班级积分榜', empty: '暂无班级积分排名' },
  schoolRanking: { label: '全校积分榜', empty: '暂无全校积分排名' },
  checkins: { label: '打卡', empty: '暂无打卡任务' },
  reading: { label: '朗读', empty: '暂无朗读记录' },
  groups: { label: '学习小组', empty: '暂无学习小组' },
  notices: { label: '通知', empty: '暂无通知与待办', needs: ['todos', 'broadcasts'] },
  duty: { label: '值日', empty: '今日暂无值日安排' },
  leaves: { label: '请假', empty: '暂无请假或缺勤记录' },
  praise: { label: '表扬', empty: '暂无表扬记录', needs: ['praise'] },
  birthdays: { label: '生日', empty: '今日暂无生日祝福', needs: ['students'] },
  weather: { label: '天气', empty: '暂无天气信息' },
  countdown: { label: '倒计时', empty: '请先设置倒计时事项、日期和时间' },
  cadres: { label: '班干部', empty: '暂无班干部信息', needs: ['cadres'] },
  quote: { label: '寄语', empty: '暂无每日寄语' },
  teacherMessage: { label: '班主任寄语', empty: '暂无班主任寄语', needs: ['teacherMessage'] },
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
    (row): Pick<TodayCourse, 'start' | 'end'> => ({
      start: firstText(row, 'start'),
      end: firstText(row, 'end'),
    }),
  )
  if (!courseState(lessons, at).current) return 'full'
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
  const isMissing = list(unavailable).some((key) => WORDS[id]?.needs?.some((needed) => needed === key))
  return fields(moduleStates)[id] ?? (isMissing ? 'unavailable' : 'ready')
}

function emptyMessage(id: ModuleId, state: unknown): string {
  const { label = '数据', empty = '暂无数据' } = WORDS[id] ?? {}
  if (state === 'unavailable') return `${label}待同步`
  if (state === 'unconfigured') return '请先设置倒计时事项、日期和时间'
  return id === 'notices' && state === 'partial' ? '学校通知待同步' : empty
}

function byModule<Value>(value: (id: ModuleId) => Value): Record<ModuleId, Value> {
  return Object.fromEntries(MODULES.map(({ id }) => [id, value(id)])) as Record<ModuleId, Value>
}
