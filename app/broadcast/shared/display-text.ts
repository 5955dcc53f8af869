import { chinaClock, chinaDate, parseTime } from '../../desktop/shared/china-time'
import type { BroadcastMessage } from './broadcast-message'

// Texts and addresses of a broadcast, as pages and windows show them.

/** The words of a text or a notice, and of any kind of message that this client does not know. */
export const plainTextOf = ({ type, textDescription, content }: BroadcastMessage) =>
  (type !== 'text' && textDescription.trim()) || content || '收到新消息'

/** What stands above the words: the title of a notice, or what the sender says about files and pictures. */
export function headingOf({ type, title, textDescription }: BroadcastMessage): string {
  if (type === 'text' || type === 'audio') return ''
  return (type === 'file' || type === 'image_group' ? textDescription : title).trim()
}

export const pictureCount = (message: BroadcastMessage) => message.totalImages || message.imageGroup.length || 1

const FILE_TYPE_ICONS: [icon: string, ...words: string[]][] = [
  ['🖼️', 'image'],
  ['📕', 'pdf'],
  ['📊', 'spreadsheet', 'excel'],
  ['📑', 'presentation', 'powerpoint'],
  ['📝', 'word', 'document'],
  ['🗜️', 'compressed', 'zip'],
]

export function fileTypeIcon(fileType: string): string {
  const type = fileType.toLowerCase()
  return FILE_TYPE_ICONS.find(([, ...words]) => words.some((word) => type.includes(word)))?.[0] ?? '📄'
}

/** Time left, as the closing countdowns write it: 4分5秒, 5分钟, 45秒. */
function countdownText(leftMs: number): string {
  const left = Math.max(0, Math.ceil(leftMs / 1000))
  const minutes = Math.floor(left / 60)
  const seconds = left % 60
  if (!minutes) return `${seconds}秒`
  return seconds ? `${minutes}分${seconds}秒` : `${minutes}分钟`
}

/** What a closing badge says; a message that others wait for only makes room. */
export const closingText = (leftMs: number, waiting = 0) => countdownText(leftMs) + (waiting ? '后切换' : '后关闭')

/** When a message was sent: 今天 14:20, 12月30日 14:20. */
export function sentText(createdAt: string, now: number): string {
  const at = parseTime(createdAt)
  if (Number.isNaN(at)) return ''
  const [, month, day] = chinaDate(at).split('-').map(Number)
  return `${chinaDate(at) === chinaDate(now) ? '今天' : `${month}月${day}日`} ${chinaClock(at)}`
}

/** An address that a page may show or play; empty for anything but the web's and this PC's own files. */
export const mediaAddress = (address: string) => (/^https?:\/\//i.test(address) || isLocalFile(address) ? address : '')

/**
 * Whether an address leads to a file of this PC. Two slashes in a row would name another PC, at which Windows would log in;
 * blanks between them don't count, since browsers leave them out.
 */
const isLocalFile = (address: string) => /^file:\/\/\//i.test(address) && !/[/\\]\s*[/\\]/.test(address.slice(7))

export function fileSizeText(bytes: number): string {
  if (!bytes) return '未知大小'
  if (bytes < 1024) return `${bytes} B`
  const power = Math.min(3, Math.floor(Math.log(bytes) / Math.log(1024)))
  return `${(bytes / 1024 ** power).toFixed(2)} ${['KB', 'MB', 'GB'][power - 1]}`
}
