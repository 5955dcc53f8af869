import { parseTime } from '../../desktop/shared/china-time'
import { fields, first, firstText } from '../../desktop/shared/read'
import { noticeRetention } from './desktop-settings'

const MINUTE = 60_000

/** When a notice leaves the wallpaper; 0 for one without a time, which would otherwise never leave. */
export function noticeDeadline(row: unknown, preferences: unknown): number {
  const start = noticeMoment(row, 'receivedAt', 'received_at') || noticeMoment(row, 'created_at', 'createdAt')
  if (!start) return 0
  const { noticeRetentionMode, noticeRetentionMinutes } = noticeRetention(fields(preferences))
  const stay = (noticeRetentionMode === 'custom' ? noticeRetentionMinutes : 60) * MINUTE
  return Math.min(start + stay, noticeMoment(row, 'expires_at', 'expire_at', 'expiresAt') || Number.POSITIVE_INFINITY)
}

/** Everything that is still to do, then the newest notices. */
export function selectNotices<Item>(items: readonly Item[], limit: unknown = 5): Item[] {
  const isTodo = (item: Item) => firstText(item, 'kind') === 'todo' || firstText(item, 'source') === '班级待办'
  const notices = items
    .filter((item) => !isTodo(item))
    .map((item) => ({ item, at: parseTime(first(item, 'createdAt', 'created_at')) || 0 }))
    .sort((one, other) => other.at - one.at)
  return [...items.filter(isTodo), ...notices.slice(0, Number(limit) === 3 ? 3 : 5).map(({ item }) => item)]
}

/** The moment of a time field; 0 when it does not tell the time of day. */
export function noticeMoment(row: unknown, ...names: string[]): number {
  const given = firstText(row, ...names)
  return /[T ]\d{2}:\d{2}/.test(given) ? parseTime(given) || 0 : 0
}
