import { chinaClock, chinaDate, parseTime } from '../../desktop/shared/china-time'
import { type Fields, fields, first, firstText, isFields, list, text } from '../../desktop/shared/read'

export type FeedItem = { sender: string; time: string; summary: string }

const NEWEST = 5
const KINDS = new Map([
  ['text', '文字广播'],
  ['audio', '语音广播'],
  ['image', '图片广播'],
  ['video', '视频广播'],
  ['file', '文件广播'],
])

/** The newest broadcasts, each in one line. */
export function recentBroadcasts(rows: unknown): FeedItem[] {
  const moment = (row: Fields) => parseTime(first(row, 'time', 'created_at', 'createdAt')) || 0
  return list(rows)
    .filter(isFields)
    .sort((one, other) => moment(other) - moment(one))
    .slice(0, NEWEST)
    .map(normalizeBroadcastItem)
}

function normalizeBroadcastItem(row: Fields): FeedItem {
  const payload = payloadOf(row.content)
  const sender = first(row, 'sender_name', 'senderName', 'senderDescription', 'sender_description', 'sender')
  const time = first(row, 'created_at', 'createdAt', 'time')
  const kind = KINDS.get((firstText(row, 'type') || firstText(payload, 'type')).toLowerCase())
  return {
    sender: text(sender) || '系统广播',
    time: formatBroadcastTime(time) || '时间未知',
    summary: clip(summaryOf(row, payload)) || (kind ? `收到一条新的${kind}` : '收到一条新的班级广播消息'),
  }
}

/** Some senders write a whole record where the words belong. */
function payloadOf(content: unknown): unknown {
  if (!/^[{[]/.test(text(content))) return undefined
  try {
    return JSON.parse(text(content))
  } catch {
    return undefined
  }
}

function summaryOf(row: Fields, payload: unknown): string {
  const words = (value: unknown) => (/^https?:\/\//i.test(text(value)) ? '' : text(value))
  if (payload === undefined && words(row.content)) return words(row.content)
  return (
    firstText(payload, 'title', 'text', 'description', 'textDescription') ||
    words(fields(payload).content) ||
    firstText(payload, 'fileName', 'originalName', 'name')
  )
}

function clip(words: string): string {
  const line = words.replace(/\s+/g, ' ')
  return line.length > 72 ? `${line.slice(0, 69)}...` : line
}

/** Month, day and time in China; what is no time stays as it was written. */
export function formatBroadcastTime(value: unknown): string {
  const at = parseTime(value)
  if (!(Math.abs(at) < 8e15)) return text(value)
  return `${chinaDate(at).slice(-5)} ${chinaClock(at)}`
}
