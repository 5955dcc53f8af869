import { type Fields, fields } from '../../desktop/shared/read'

/** The arguments of a command: a JSON object in its content, else an empty record. */
export function parseRemoteCommandContent(message: unknown): Fields {
  try {
    return fields(JSON.parse(String(fields(message).content)))
  } catch {
    return {}
  }
}
