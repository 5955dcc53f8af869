import type { BuiltinPresetKey } from './builtin-presets'
import { EMPTY_TEXT, type TextDraft } from './rule-drafts'

/** What classes want to hear most: a text that is ready but for its time, or one of the built-in presets. */
export interface LocalBroadcastPreset {
  id: string
  builtin?: BuiltinPresetKey
  title: string
  summary: string
  time: string
}

const BY_TIMETABLE = '跟随课表'

export const presets: readonly LocalBroadcastPreset[] = [
  {
    id: 'preclass',
    builtin: 'preclass',
    title: '课前三分钟候课',
    summary: '按课表提前提醒回座、备书，沿用系统内设。',
    time: BY_TIMETABLE,
  },
  {
    id: 'cleaning',
    builtin: 'cleaning',
    title: '早、中、晚卫生打扫',
    summary: '按课表提醒值日与安全检查，沿用系统内设。',
    time: BY_TIMETABLE,
  },
  { id: 'homework', title: '收交作业', summary: '请同学们整理好作业，写好姓名，按老师要求有序提交。', time: '07:45' },
  { id: 'reading', builtin: 'reading', title: '早读、午读开始', summary: '按课表中的早午读时间提醒开始读书。', time: BY_TIMETABLE },
  {
    id: 'dailySafety',
    builtin: 'dailySafety',
    title: '每日安全提醒',
    summary: '选择现有安全内容库与播放时段，沿用系统内设。',
    time: '自定时段',
  },
  { id: 'exercise', title: '课间活动', summary: '课间到了，请有序走出教室，适当活动，注意安全，不追逐打闹。', time: '09:40' },
  { id: 'eyes', title: '眼保健操', summary: '眼保健操时间到了，请洗净双手，端正坐姿，跟随学校安排认真做操。', time: '10:00' },
  { id: 'noonRest', title: '午休提示', summary: '午休时间到了，请整理好桌面，保持安静，让大家安心休息。', time: '12:30' },
]

/** A text for the form of a new rule; a teacher goes over it before it plays. */
export const draftOf = ({ title, summary, time }: LocalBroadcastPreset): TextDraft => ({
  ...EMPTY_TEXT,
  title,
  content: summary,
  scheduleType: 'weekly',
  scheduleTime: time,
  weekdays: [1, 2, 3, 4, 5],
  popupDuration: 30,
})
