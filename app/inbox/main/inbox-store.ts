import { join } from 'node:path'
import type { Connection } from '../../connection/main/connection'
import { type BackgroundFile, createBackgroundFile } from '../../desktop/main/background-file'
import { createClassFiles } from '../../desktop/main/class-files'
import type { Core } from '../../desktop/main/core'
import { readJson } from '../../desktop/main/files'
import { jsonPieces } from '../../desktop/main/json-in-turns'
import { parseTime } from '../../desktop/shared/china-time'
import { fields, list, text } from '../../desktop/shared/read'
import { completed, type InboxMessageRecord, readStoredMessage, schoolIdOf } from '../shared/inbox-message'

/** How many messages are kept: about two years of a busy class. */
const MOST_MESSAGES = 5000
/** How many deleted messages are remembered, since the school goes on listing them. */
const MOST_DELETED = 5000

interface ClassInbox {
  /** In the order in which they came. */
  messages: Map<string, InboxMessageRecord>
  /** The newest first; made when somebody looks. */
  inOrder?: readonly InboxMessageRecord[]
  /** The ids, those deleted last at the end. */
  deleted: Set<string>
  file: BackgroundFile
}

/** Keeps on this PC's disk what each class was sent. All that can be asked here is about the class that is logged in. */
export function createInboxStore({
  userData,
  connection,
}: Pick<Core, 'userData'> & { connection: Pick<Connection, 'classId' | 'storageKey'> }) {
  const { own, close } = createClassFiles({ folder: join(userData, 'inbox'), connection, open })

  function open(path: string): ClassInbox {
    const stored = fields(readJson(path))
    const messages = list(stored.messages).flatMap((message) => readStoredMessage(message) ?? [])
    const inbox: ClassInbox = {
      messages: new Map(messages.map((message) => [message.id, message])),
      deleted: new Set(list(stored.deleted).map(text)),
      file: createBackgroundFile(path, () => jsonPieces({ deleted: [...inbox.deleted], messages: [...inbox.messages.values()] }), 0o600),
    }
    return inbox
  }

  function ordered(inbox: ClassInbox): readonly InboxMessageRecord[] {
    inbox.inOrder ??= [...inbox.messages.values()]
      .reverse()
      .map((message) => ({ message, at: parseTime(message.created_at) || 0 }))
      .sort((one, other) => other.at - one.at)
      .map(({ message }) => message)
    return inbox.inOrder
  }

  function changed(inbox: ClassInbox): void {
    inbox.inOrder = undefined
    const oldest = ordered(inbox).slice(MOST_MESSAGES)
    for (const { id } of oldest) inbox.messages.delete(id)
    if (oldest.length) inbox.inOrder = undefined
    void inbox.file.save()
  }

  return {
    /** The newest first. */
    messages(): readonly InboxMessageRecord[] {
      const inbox = own()
      return inbox ? ordered(inbox) : []
    },

    /**
     * Adds messages, the oldest first, or what is new about them; those that were deleted stay away. Says whether any message is new,
     * or else whether anything changed.
     */
    merge(found: readonly InboxMessageRecord[]): 'new' | 'changed' | undefined {
      const inbox = own()
      if (!inbox) return undefined
      let change: 'new' | 'changed' | undefined
      for (const message of found) {
        if (inbox.deleted.has(message.id)) continue
        const known = inbox.messages.get(message.id)
        const next = known ? completed(known, message) : message
        if (known && JSON.stringify(known) === JSON.stringify(next)) continue
        inbox.messages.set(message.id, next)
        if (change !== 'new') change = known ? 'changed' : 'new'
      }
      if (change) changed(inbox)
      return change
    },

    /** Notes that the school has the class's answer to the message with this id of the school. Says whether anything changed. */
    markAnswered(messageId: string): boolean {
      const inbox = own()
      const message = [...(inbox?.messages.values() ?? [])].find((one) => schoolIdOf(one) === messageId)
      if (!inbox || message?.answer !== 'wanted') return false
      inbox.messages.set(message.id, { ...message, answer: 'given' })
      changed(inbox)
      return true
    },

    /** Settles when the disk has all of it, or has refused it. */
    settle: async () => own()?.file.settle(),

    /** Deletes messages, and says how many of them were there. */
    remove(ids: readonly string[]): number {
      const inbox = own()
      const gone = inbox ? ids.filter((id) => inbox.messages.delete(id)) : []
      if (!inbox || !gone.length) return 0
      for (const id of gone) inbox.deleted.add(id)
      inbox.deleted = new Set([...inbox.deleted].slice(-MOST_DELETED))
      changed(inbox)
      return gone.length
    },

    close,
  }
}
