import { type Fields, fields } from '../../desktop/shared/read'

/** A teacher's command, as the message that brings it. It may have more fields. */
export interface CommandMessage {
  id: string | number
  content: string
}

/** The arguments of a command: a JSON object in its content, else an empty record. */
export function parseRemoteCommandContent(message: unknown): Fields {
  try {
    return fields(JSON.parse(String(fields(message).content)))
  } catch {
    return {}
  }
}
