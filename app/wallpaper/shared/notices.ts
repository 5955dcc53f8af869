import { broadcastMetadata, resolveBroadcastSender } from '../../broadcast/shared/broadcast-sender'
import { chinaClock, chinaDate, parseTime, recordDate } from '../../desktop/shared/china-time'
import { first, firstText, list } from '../../desktop/shared/read'
import { isTodoDone } from '../../welcome/shared/todos'
import { noticeDeadline, noticeMoment } from './notice-choice'
import type { WallpaperNotice } from './snapshot'

/** What the class still has to do. */
export function todoItems(rows: unknown, now: number): WallpaperNotice[] {
  return list(rows)
    .filter((row) => !isTodoDone(row) && !hasExpired(endOf(row), now))
    .map((row) => ({
      kind: 'todo' as const,
      title: firstText(row, 'title', 'todo_title'),
      content: firstText(row, 'content', 'note', 'description'),
      ...shownTime(row, '创建时间', now),
      source: '班级待办',
    }))
    .filter(({ title, content }) => title || content)
}

const endOf = (todo: unknown) => first(todo, 'expires_at', 'expire_at', 'end_at')

/** The words that the school and its teachers have sent and that are still fresh. */
export function noticeItems(rows: unknown, preferences: unknown, now: number): WallpaperNotice[] {
  return list(rows)
    .filter((row) => isNotice(row) && recordDate(createdAt(row)) <= chinaDate(now) && noticeDeadline(row, preferences) > now)
    .map((row) => readNotice(row, now))
    .filter(({ content }) => content)
}

/** When the next of them is over; 0 when none will be. */
export function nextNoticeEnd(todos: readonly unknown[], broadcasts: readonly unknown[], preferences: unknown, now: number): number {
  return earliest([...todos.map((row) => parseTime(endOf(row))), ...broadcasts.map((row) => noticeDeadline(row, preferences))], now)
}

/** The first of some moments that is still to come; 0 when none is. */
export function earliest(moments: readonly number[], now: number): number {
  const coming = moments.filter((at) => at > now)
  return coming.length ? Math.min(...coming) : 0
}

/** An end that nobody can read has passed: else the row would stay for ever. */
export const hasExpired = (end: unknown, now: number): boolean => end !== undefined && !(parseTime(end) > now)

function isNotice(row: unknown): boolean {
  const kind = firstText(row, 'message_type', 'messageType') || firstText(broadcastMetadata(row), 'message_type', 'messageType')
  return (
    ['', 'text', 'notification', 'notice'].includes(kind) &&
    ['', 'sent', 'partial'].includes(firstText(row, 'deliveryStatus', 'delivery_status'))
  )
}

function readNotice(row: unknown, now: number): WallpaperNotice {
  const isSchool = firstText(row, 'targetType', 'target_type') === 'school'
  const kind = isSchool ? '学校通知' : '班级通知'
  const publisher = publisherOf(row)
  const given = firstText(row, 'title')
  const title = given && !['班级通知', '学校通知'].includes(given) ? given : (!isSchool && publisher) || kind
  const date = recordDate(createdAt(row))
  return {
    kind: 'notice',
    title,
    publisher,
    content: firstText(row, 'content'),
    createdAt: firstText(row, 'created_at', 'createdAt'),
    ...shownTime(row, '发送时间', now),
    source: [kind, publisher !== title && publisher, date !== chinaDate(now) && date.slice(5)].filter(Boolean).join(' · '),
  }
}

const ROLES: Readonly<Record<string, string>> = { school_admin: '学校管理员', teacher: '老师' }

/** The school's office signs with what it is, too. */
function publisherOf(row: unknown): string {
  const { name, role } = resolveBroadcastSender(row)
  const word = ROLES[role] ?? ''
  return role === 'school_admin' && name && name !== word ? `${word} ${name}` : name || word
}

const createdAt = (row: unknown) => first(row, 'created_at', 'createdAt')

/** When something came, or else was written. The day is told only where it was another one. */
function shownTime(row: unknown, written: string, now: number): Pick<WallpaperNotice, 'time' | 'timeLabel'> {
  const received = noticeMoment(row, 'receivedAt', 'received_at')
  const at = received || noticeMoment(row, 'created_at', 'createdAt')
  if (!at) return {}
  const day = chinaDate(at)
  return { time: `${day === chinaDate(now) ? '' : `${day.slice(5)} `}${chinaClock(at)}`, timeLabel: received ? '到达时间' : written }
}
