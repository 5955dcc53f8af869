import { type Notice, readNotices } from '../../class-data/shared/notices'
import { isOver, readTodos } from '../../class-data/shared/todos'
import { chinaClock, chinaDate, parseTime } from '../../desktop/shared/china-time'
import { noticeDeadline } from './notice-choice'

export type WallpaperNotice = {
  kind: 'todo' | 'notice'
  title: string
  content: string
  source: string
  time?: string
  timeLabel?: string
  publisher?: string
  createdAt?: string
}

/** What the class still has to do. */
export function todoItems(rows: unknown, now: number): WallpaperNotice[] {
  return readTodos(rows)
    .filter((todo) => !isOver(todo, now) && (todo.title || todo.content))
    .map((todo) => ({
      kind: 'todo' as const,
      title: todo.title,
      content: todo.content,
      ...shownTime(todo, '创建时间', now),
      source: '班级待办',
    }))
}

/** The words that the school and its teachers have sent and that are still fresh. */
export const noticeItems = (rows: unknown, preferences: unknown, now: number): WallpaperNotice[] =>
  readNotices(rows)
    .filter((notice) => notice.content && isText(notice) && notice.day <= chinaDate(now) && noticeDeadline(notice, preferences) > now)
    .map((notice) => noticeItem(notice, now))

/** When the next to-do or notice is over; 0 when none will be. */
export function nextNoticeEnd(todos: readonly unknown[], broadcasts: readonly unknown[], preferences: unknown, now: number): number {
  return earliest(
    [...readTodos(todos).map(({ endsAt = 0 }) => endsAt), ...readNotices(broadcasts).map((notice) => noticeDeadline(notice, preferences))],
    now,
  )
}

/** The first of some moments that is still to come; 0 when none is. */
export function earliest(moments: readonly number[], now: number): number {
  const coming = moments.filter((at) => at > now)
  return coming.length ? Math.min(...coming) : 0
}

/** Whether an end has passed. One that cannot be read has: otherwise the row would stay for ever. */
export const hasExpired = (end: unknown, now: number): boolean => end !== undefined && !(parseTime(end) > now)

/** Whether a notice is something to read, and has reached the class. */
const isText = ({ kind, isDelivered }: Notice) => isDelivered && ['', 'text', 'notification', 'notice'].includes(kind)

function noticeItem({ target, sender, day, createdAt, content, ...notice }: Notice, now: number): WallpaperNotice {
  const kind = target === 'school' ? '学校通知' : '班级通知'
  const publisher = publisherOf(sender)
  const ownTitle = ['班级通知', '学校通知'].includes(notice.title) ? '' : notice.title
  const title = ownTitle || (target !== 'school' && publisher) || kind
  return {
    kind: 'notice',
    title,
    publisher,
    content,
    createdAt,
    ...shownTime(notice, '发送时间', now),
    source: [kind, publisher !== title && publisher, day !== chinaDate(now) && day.slice(5)].filter(Boolean).join(' · '),
  }
}

const ROLES: Readonly<Record<string, string>> = { school_admin: '学校管理员', teacher: '老师' }

/** Names the sender. The school's office signs with its role and its name. */
function publisherOf({ name, role }: Notice['sender']): string {
  const word = ROLES[role] ?? ''
  return role === 'school_admin' && name && name !== word ? `${word} ${name}` : name || word
}

/** When something came, or else was written. The day is told only where it is not today. */
function shownTime(
  { receivedAt, writtenAt }: Pick<Notice, 'receivedAt' | 'writtenAt'>,
  written: string,
  now: number,
): Pick<WallpaperNotice, 'time' | 'timeLabel'> {
  const at = receivedAt || writtenAt
  if (!at) return {}
  const day = chinaDate(at)
  return { time: `${day === chinaDate(now) ? '' : `${day.slice(5)} `}${chinaClock(at)}`, timeLabel: receivedAt ? '到达时间' : written }
}
