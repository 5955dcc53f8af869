import { chinaClock, chinaDate, parseTime } from '../../desktop/shared/china-time'
import { fields, firstText, text } from '../../desktop/shared/read'
import type { InboxMessageRecord } from '../../inbox/shared/inbox-message'
import { fileKind } from '../../inbox/shared/inbox-query'

export type FeedItem = { sender: string; time: string; summary: string }

/** Each message in one line. */
export const recentBroadcasts = (messages: readonly InboxMessageRecord[]): FeedItem[] =>
  messages.map((message) => ({
    sender: message.sender,
    time: formatBroadcastTime(message.created_at) || '时间未知',
    summary: clip(wordsIn(message.content) || message.title) || `收到一条新的${kindOf(message)}广播`,
  }))

function kindOf(message: InboxMessageRecord): string {
  if (message.type !== 'file') return message.type === 'audio' ? '语音' : '文字'
  const kind = fileKind(message)
  return kind === 'image' ? '图片' : kind === 'video' ? '视频' : '文件'
}

/** Some senders write a whole record where the words belong. */
function wordsIn(content: string): string {
  if (!/^[{[]/.test(content)) return content
  try {
    const payload: unknown = JSON.parse(content)
    const said = text(fields(payload).content)
    return (
      firstText(payload, 'title', 'text', 'description', 'textDescription') ||
      (/^https?:/i.test(said) ? '' : said) ||
      firstText(payload, 'fileName', 'originalName', 'name')
    )
  } catch {
    return content
  }
}

function clip(words: string): string {
  const line = words.trim().replace(/\s+/g, ' ')
  return line.length > 72 ? `${line.slice(0, 69)}...` : line
}

/** Month, day and time in China; what is no time stays as it was written. */
export function formatBroadcastTime(value: unknown): string {
  const at = parseTime(value)
  if (Number.isNaN(at)) return text(value)
  return `${chinaDate(at).slice(-5)} ${chinaClock(at)}`
}
