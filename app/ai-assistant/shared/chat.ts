import { chinaClock, chinaDate } from '../../desktop/shared/china-time'
import { fields, firstText, list, text } from '../../desktop/shared/read'

/** What the list of chats shows of one. */
export interface ChatSummary {
  /** When the chat was begun, in milliseconds. The list is in this order. */
  id: string
  title: string
  /** As ISO texts. */
  createdAt: string
  updatedAt: string
}

export type QuestionPart =
  | { type: 'text'; text: string }
  /** Lies in a file beside the chat's own, whose name ends as the picture's kind is called: `….jpeg`. */
  | { type: 'picture'; file: string }
  /** A document that the school has been given before. */
  | { type: 'file'; file_id: string }

export type ChatMessage = { role: 'user'; content: string | readonly QuestionPart[] } | { role: 'assistant'; content: string }

/** What the page shows of a chat. Pictures are not shown again. */
export type ShownMessage = { role: ChatMessage['role']; text: string }

export interface AiDocumentAttachment {
  filename: string
  /** The id by which the school knows the document. */
  file_id: string
}

export const NEW_CHAT = '新对话'
const LONGEST_TITLE = 20

/** What the model is told, in the order in which people see it. A question without pictures and documents is just its text. */
export function questionContent(
  words: string,
  pictures: readonly string[],
  document?: AiDocumentAttachment,
): string | readonly QuestionPart[] {
  const parts: QuestionPart[] = []
  if (pictures.length) {
    parts.push({ type: 'text', text: `我附带了 ${pictures.length} 张图片，请结合全部图片一起分析。` })
    for (const file of pictures) parts.push({ type: 'picture', file })
  }
  const question = words.trim()
  if (question) parts.push({ type: 'text', text: question })
  if (document) {
    parts.push({ type: 'file', file_id: document.file_id })
    parts.push({ type: 'text', text: `\n\n[附带参考文档: ${document.filename}]\n\n` })
  }
  return parts.length === 1 && question ? question : parts
}

const textsOf = ({ content }: ChatMessage): string[] =>
  typeof content === 'string' ? [content] : content.flatMap((part) => (part.type === 'text' ? [part.text.trim()] : []))

/** The first question's beginning. */
export function titleOf(messages: readonly ChatMessage[]): string {
  const question = messages.find(({ role }) => role === 'user')
  const title = (question && textsOf(question)[0]) || NEW_CHAT
  return title.length > LONGEST_TITLE ? `${title.slice(0, LONGEST_TITLE)}...` : title
}

export const shownMessages = (messages: readonly ChatMessage[]): ShownMessage[] =>
  messages.map((message) => ({ role: message.role, text: textsOf(message).join('\n') }))

/**
 * Reads the messages of a chat that earlier versions kept in the page's storage, with its pictures as data URLs.
 * `keep` puts a picture into a file.
 */
export function readEarlierMessages(stored: unknown, keep: (dataUrl: string) => string | undefined): ChatMessage[] {
  return list(stored).flatMap((message): ChatMessage[] => {
    const { role, content } = fields(message)
    if (role === 'assistant') return [{ role, content: text(content) }]
    if (role !== 'user') return []
    if (!Array.isArray(content)) return [{ role, content: text(content) }]
    const parts = content.flatMap((part): QuestionPart[] => {
      const { type, image_url: image } = fields(part)
      if (type === 'text') return [{ type, text: firstText(part, 'text') }]
      if (type === 'file') return [{ type, file_id: firstText(part, 'file_id') }]
      const file = type === 'image_url' ? keep(firstText(image, 'url')) : undefined
      return file ? [{ type: 'picture', file }] : []
    })
    return [{ role, content: parts }]
  })
}

/** When something was said: the time alone today, else with its day. */
export const formatTime = (moment: number, now: number): string =>
  chinaDate(moment) === chinaDate(now) ? chinaClock(moment) : `${chinaDate(moment).slice(5)} ${chinaClock(moment)}`
