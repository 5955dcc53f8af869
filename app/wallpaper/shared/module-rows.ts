import { lessonState } from '../../class-data/shared/lessons'
import { chinaDate, chinaMinutes, minutes } from '../../desktop/shared/china-time'
import { fields, firstText, list, number, text } from '../../desktop/shared/read'
import { shortened } from '../../desktop/shared/shortened'
import type { CanvasModuleId } from '../../display-settings/shared/desktop-modules'
import { type AttendanceGroup, attendanceGroups } from './attendance-groups'
import { selectNotices } from './notice-choice'
import type { DynamicDesktopSnapshot } from './snapshot'

/** The cards that show a list. */
export type ListId = Exclude<CanvasModuleId, 'clock' | 'weather' | 'countdown' | 'bigText' | 'safety'>

/** One entry of a card, as it is drawn. */
export type Row = {
  content: string
  /** Stands for a whole list: it says that there is nothing. */
  isNothing?: boolean
  title?: string
  note?: string
  source?: string
  /** A picture in place of the text. */
  image?: string
  /** A question's choices that are pictures. They stand side by side. */
  choices?: readonly { key: string; image: string }[]
  kind?: 'todo' | 'notice'
  time?: string
  timeLabel?: string
  publisher?: string
  date?: string
  names?: readonly string[]
  /** The day stands above the names. */
  showDate?: boolean
  rank?: number
  points?: number
  className?: string
  state?: 'active' | 'next' | 'past' | ''
  group?: AttendanceGroup['group']
  students?: AttendanceGroup['students']
}

/** How much of a text a class can read while it is shown. The whole text is in the inbox. */
const MOST_CHARACTERS = 500
const readable = (text: string) => shortened(text, MOST_CHARACTERS)

/** What each card lists of the class's day. The lessons go with the clock: `courseRows`. */
export function moduleRows(snapshot: DynamicDesktopSnapshot): Record<Exclude<ListId, 'courses'>, Row[]> {
  const { data, preferences, moduleStates } = snapshot
  return {
    questions: questionRows(data.questions),
    homework: (data.homework ?? []).map(({ subject, content, note }) => ({ title: subject, content: readable(content), note })),
    notices: selectNotices(data.notices ?? [], preferences.noticeLimit).map((notice) =>
      notice.kind === 'todo' || notice.source === '班级待办'
        ? { kind: 'todo', content: readable(joined(notice.title, notice.content)) }
        : { ...notice, content: readable(notice.content), kind: 'notice' },
    ),
    missingHomework: (data.missingHomework ?? []).map(({ subject, date, students }) => {
      const names = students.map(({ name }) => name)
      return { title: subject, date, names, content: names.join('、') }
    }),
    ranking: (data.ranking ?? [])
      .slice(0, preferences.rankingLimit)
      .map(({ name, points }, index) => ({ rank: index + 1, content: name, points })),
    schoolRanking: (data.schoolRanking ?? [])
      .slice(0, preferences.schoolRankingLimit)
      .map(({ name, className, points }, index) => ({ rank: index + 1, content: name, className, points })),
    checkins: (data.checkins ?? []).map(({ title, submitted, expected, cutoffTime }) => {
      const progress = expected > 0 ? `完成 ${Math.round((submitted / expected) * 100)}%` : '等待统计'
      return { title, content: `${submitted}/${expected}人`, note: joined(progress, cutoffTime && `${cutoffTime}截止`) }
    }),
    reading: (data.reading ?? []).map(({ score, validSeconds }) => ({
      title: '今日朗读',
      content: Number.isFinite(score) ? `${score}分` : '未评分',
      note: `有效朗读 ${Math.round(validSeconds / 60)}分钟`,
    })),
    groups: (data.groups ?? []).map(({ name, leader, members }) => ({
      title: name,
      content: readable(`${leader && `组长：${leader}\n`}成员：${members}`),
    })),
    duty: dutyRows(data),
    leaves: attendanceGroups(data.leaves, data.absences, moduleStates?.leaves === 'unavailable'),
    praise: (data.praise ?? []).map(({ name, content }) => ({ content: readable(joined(name, content)) })),
    birthdays: (data.birthdays ?? []).map(({ name }) => ({ title: name, content: '生日快乐！' })),
    cadres: (data.cadres ?? []).map(({ role, name }) => ({ title: role, content: name })),
    quote: data.quote ? [{ content: readable(data.quote) }] : [],
    teacherMessage: (data.teacherMessage ?? []).map(({ title, source, content }) => ({
      source: joined(title, source),
      content: readable(content),
    })),
  }
}

/** Today's lessons, and where the class is in them. Those of another day are left out. */
export function courseRows(snapshot: DynamicDesktopSnapshot, at: number): Row[] {
  const courses = (snapshot.date === chinaDate(at) && snapshot.data.courses) || []
  const { current, next } = lessonState(courses, at)
  const isPast = (end: string) => (minutes(end) ?? Number.POSITIVE_INFINITY) <= chinaMinutes(at)
  return courses.map((course) => ({
    title: course.period,
    content: course.subject,
    state: course === current ? 'active' : course === next && !current ? 'next' : isPast(course.end) ? 'past' : '',
  }))
}

const joined = (...parts: (string | undefined)[]) => parts.filter(Boolean).join(' · ')

/** Who cleans where, one row for each place. */
function dutyRows({ duty = [], dutyLeader }: DynamicDesktopSnapshot['data']): Row[] {
  const places = new Map<string, string[]>()
  for (const { name, area } of duty) places.set(area || '值日', [...(places.get(area || '值日') ?? []), name])
  const rows = [...places].map(([title, names]) => ({ title, content: names.filter(Boolean).join('、') }))
  return dutyLeader ? [{ title: '负责人', content: dutyLeader }, ...rows] : rows
}

const QUESTION_TYPES: Readonly<Record<string, string>> = {
  single: '单选题',
  multiple: '多选题',
  truefalse: '判断题',
  fill: '填空题',
  short_answer: '简答题',
  open_ended: '解答题',
  display_only: '展示题',
}

/** Which question this is, and what stands above it. */
export function questionHeading(question: unknown): { number: string; state: string } {
  if (!question) return { number: '', state: '' }
  const { index, total, answerShown } = fields(question)
  return {
    number: `第${number(index) + 1}/${text(total)}题`,
    state: joined(
      firstText(question, 'subject'),
      QUESTION_TYPES[firstText(question, 'type')] ?? '题目',
      answerShown ? '参考答案已显示' : '答案由老师控制显示',
    ),
  }
}

/** An answer is what the class looks for once it is shown: it comes first. */
function questionRows(question: unknown): Row[] {
  if (!question) return []
  const { answerShown, options, images, assetCount } = fields(question)
  const rows: Row[] = []
  if (answerShown) {
    rows.push({ title: '参考答案', content: firstText(question, 'answer') || '未提供' })
    const explanation = firstText(question, 'explanation')
    if (explanation) rows.push({ title: '解析', content: explanation })
  }
  rows.push({ content: firstText(question, 'text') })

  const pictures = list(images).map(text).filter(isPicture)
  rows.push(...pictures.map((image) => ({ content: '', image })))
  if (number(assetCount) > pictures.length) rows.push({ content: '配图暂未加载，可在答题中心查看完整题目' })

  const drawn = list(options).filter((option) => isPicture(firstText(option, 'image')))
  const drawings = drawn.map((option) => ({
    key: `${firstText(option, 'key')}. ${firstText(option, 'text')}`.trim(),
    image: firstText(option, 'image'),
  }))
  if (drawn.length) rows.push({ content: '', choices: drawings })
  const choices = list(options)
    .filter((option) => !drawn.includes(option))
    .map((option) => `${firstText(option, 'key')}. ${firstText(option, 'text')}`)
  for (let first = 0; first < choices.length; first += 2) rows.push({ content: choices.slice(first, first + 2).join('      ') })
  return rows
}

/** Only what is a picture for certain gets into the page. */
const isPicture = (address: string) => /^data:image\/(?:png|jpeg|webp);base64,/.test(address)

/** The week that the rankings count, from Monday to Sunday: `9.30—10.6`, and in words. */
export function rankingWeek(at: number): { range: string; label: string } {
  const DAY_MS = 86_400_000
  const day = new Date(`${chinaDate(at)}T00:00:00Z`)
  const monday = new Date(day.getTime() - ((day.getUTCDay() + 6) % 7) * DAY_MS)
  const sunday = new Date(monday.getTime() + 6 * DAY_MS)
  const part = (date: Date) => [date.getUTCMonth() + 1, date.getUTCDate()] as const
  const [[month, first], [lastMonth, last]] = [part(monday), part(sunday)]
  return {
    range: `${month}.${first}—${month === lastMonth ? last : `${lastMonth}.${last}`}`,
    label: `${month}月${first}日—${lastMonth}月${last}日`,
  }
}
