import { text } from '../../desktop/shared/read'

/**
 * Names a file that came with a message: by the school's id of the message, or by the file's address where the school gave
 * none. `before` counts the files before it in the same message.
 */
export function messageFile(messageId: unknown, url: string, before = 0): string {
  const id = text(messageId)
  if (!id) return url
  return before ? `${id}/${before + 1}` : id
}
