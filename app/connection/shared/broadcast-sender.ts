import { type Fields, fields } from '../../desktop/shared/read'

/** Who speaks in a broadcast; a part that is not known is empty. */
export type BroadcastSender = { name: string; role: string }

/** Reads the sender of a broadcast, of a row of its history, or of the server's own record. */
export function resolveBroadcastSender(message: unknown): BroadcastSender {
  const record = fields(message)
  const metadata = broadcastMetadata(message)
  return {
    name: firstName(record.sender, metadata.sender, record.senderName, record.sender_name, metadata.senderName, metadata.sender_name),
    role: firstName(
      record.senderRole,
      record.sender_role,
      metadata.senderRole,
      metadata.sender_role,
      record.senderType,
      record.sender_type,
      metadata.senderType,
      metadata.sender_type,
    ),
  }
}

/** The metadata of a broadcast, which stored records hold as JSON text. */
export function broadcastMetadata(message: unknown): Fields {
  const { metadata } = fields(message)
  if (typeof metadata !== 'string') return fields(metadata)
  try {
    return fields(JSON.parse(metadata))
  } catch {
    return {}
  }
}

/** The server writes "-" for a name it does not know. */
function firstName(...values: unknown[]): string {
  const names = values.map((value) => (typeof value === 'string' ? value.trim() : ''))
  return names.find((name) => name && name !== '-') ?? ''
}
