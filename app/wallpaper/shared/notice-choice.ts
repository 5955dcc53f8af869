import type { RowTimes } from '../../class-data/shared/row-times'
import { parseTime } from '../../desktop/shared/china-time'
import { fields, first, firstText } from '../../desktop/shared/read'
import { noticeRetention } from '../../display-settings/shared/desktop-settings'

const MINUTE = 60_000

/** When a notice leaves the wallpaper; 0 for one without a time, which would otherwise never leave. */
export function noticeDeadline({ receivedAt, writtenAt, endsAt }: RowTimes, preferences: unknown): number {
  const start = receivedAt || writtenAt
  if (!start) return 0
  const { noticeRetentionMode, noticeRetentionMinutes } = noticeRetention(fields(preferences))
  const stay = (noticeRetentionMode === 'custom' ? noticeRetentionMinutes : 60) * MINUTE
  return Math.min(start + stay, endsAt || Number.POSITIVE_INFINITY)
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
