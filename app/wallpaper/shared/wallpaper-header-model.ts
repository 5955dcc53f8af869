import { lessonState } from '../../class-data/shared/lessons'
import { chinaMinutes, minutes, parseTime } from '../../desktop/shared/china-time'
import { fields, firstText, list, number, text } from '../../desktop/shared/read'

// What the strip at the top of the wallpaper says beside the time. Plain functions of plain data.

const SOON_MS = 5 * 60_000

export type HeaderItem = {
  kind: 'call' | 'missed-call' | 'todo' | 'school-notice' | 'class-notice' | 'update' | 'activity'
  title: string
  detail: string
  /** Changes with each new reason to call the class's attention; empty for what is only going on. */
  key: string
}

const WAITING = [
  { kind: 'missed-call', of: 'missedCalls', title: '老师来电', unit: '通未接' },
  { kind: 'todo', of: 'todos', title: '班级待办', unit: '项待确认' },
  { kind: 'school-notice', of: 'school', title: '学校通知', unit: '条待反馈' },
  { kind: 'class-notice', of: 'class', title: '班级通知', unit: '条待反馈' },
] as const

/** What waits for the class; when nothing does, what is going on. */
export function notices(data: unknown, at: number): HeaderItem[] {
  const { incomingCall, counts, keys, update } = fields(fields(data).headerNotifications)
  const items: HeaderItem[] = []
  const call = firstText(incomingCall, 'id')
  if (call && number(fields(incomingCall).expiresAt) > at)
    items.push({ kind: 'call', title: '老师来电', detail: '请接听', key: `call:${call}` })

  for (const { kind, of, title, unit } of WAITING) {
    const count = Math.trunc(number(fields(counts)[of]) || 0)
    if (count >= 1)
      items.push({ kind, title, detail: `${count > 99 ? '99+' : count}${unit}`, key: `${kind}:${firstText(keys, of) || count}` })
  }

  const version = firstText(update, 'version')
  const downloaded = fields(update).downloaded === true
  if (/^\d+\.\d+\.\d+(?:[-+][\w.-]+)?$/.test(version))
    items.push({
      kind: 'update',
      title: downloaded ? '新版本已就绪' : '发现新版本',
      detail: `${version} · 请查看版本更新`,
      key: `update:${version}:${downloaded}`,
    })
  return items.length ? items : activity(data, at)
}

const RUNNING: Readonly<Record<string, string>> = { reading: '早读进行中', noon: '午读进行中', study: '自习进行中' }
const COMING: Readonly<Record<string, string>> = { reading: '准备开始早读', noon: '准备开始午读' }

/** What the class is doing now, in one phrase. */
export function activity(data: unknown, at: number): HeaderItem[] {
  const { headerActivity, headerCourses, courses } = fields(data)
  const title = sessionTitle(headerActivity, at) ?? lessonTitle(Array.isArray(headerCourses) ? headerCourses : list(courses), at)
  return title ? [{ kind: 'activity', title, detail: '', key: '' }] : []
}

function sessionTitle(session: unknown, at: number): string | undefined {
  const { running, pendingStart, mode, startAt, endAt } = fields(session)
  const hasEnded = endAt !== undefined && endAt !== null && !(parseTime(endAt) > at)
  if (running && firstText(session, 'classId') && !hasEnded && RUNNING[text(mode)]) return RUNNING[text(mode)]
  const wait = parseTime(startAt) - at
  return pendingStart && wait > 0 && wait <= SOON_MS ? (COMING[text(mode)] ?? '准备开始自习') : undefined
}

function lessonTitle(periods: readonly unknown[], at: number): string | undefined {
  const spans = periods
    .map((period) => ({ start: firstText(period, 'start'), end: firstText(period, 'end') }))
    .filter(({ start, end }) => (minutes(start) ?? Number.NaN) < (minutes(end) ?? Number.NaN))
    .sort((one, other) => Number(minutes(one.start)) - Number(minutes(other.start)))
  const { current, next } = lessonState(spans, at)
  if (current) return '上课中'
  if (!next) return undefined
  const now = chinaMinutes(at)
  if (Number(minutes(next.start)) - now <= 5) return '准备好上课'
  return spans.some(({ end }) => Number(minutes(end)) <= now) ? '课间休息' : undefined
}

const MOST_SEEN = 500

/**
 * Shows each new reason once, for a while, and leaves the class in peace between two of them. A ringing teacher comes
 * first, and stays as long as it rings.
 */
export function createPresenter({ displayMs = 10_000, restMs = 10_000 } = {}) {
  let scope = ''
  let seen = new Set<string>()
  let queue: string[] = []
  let active: { key: string; until: number } | undefined
  let restUntil = 0
  let ringing = false

  /** `binding` is whose items these are: another class begins anew. */
  function select(items: readonly HeaderItem[], now: number, binding = ''): HeaderItem | undefined {
    if (binding !== scope) {
      scope = binding
      seen = new Set()
      queue = []
      active = undefined
      restUntil = 0
      ringing = false
    }
    const waiting = new Map(items.filter(({ kind }) => kind !== 'activity' && kind !== 'call').map((item) => [item.key, item]))
    for (const key of waiting.keys()) if (!seen.has(key)) queue.push(key)
    seen = new Set([...seen, ...waiting.keys()])
    if (seen.size > MOST_SEEN) seen = new Set([...seen].slice(-MOST_SEEN / 2))
    queue = queue.filter((key) => waiting.has(key))

    const call = items.find(({ kind }) => kind === 'call')
    if (call) {
      ringing = true
      return call
    }
    if (ringing) {
      ringing = false
      active = undefined
      restUntil = now + restMs
    }
    if (active && (!waiting.has(active.key) || now >= active.until)) {
      restUntil = Math.max(restUntil, Math.min(now, active.until) + restMs)
      active = undefined
    }
    if (!active && now >= restUntil) {
      const key = queue.shift()
      if (key) active = { key, until: now + displayMs }
    }
    return active && waiting.get(active.key)
  }
  return { select }
}
