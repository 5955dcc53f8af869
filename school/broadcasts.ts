/*
 * Turns a teacher's message into a frame, pushes it to a class and remembers it in memory.
 * `broadcast` stamps each message with a rising cursor, stores the frame in `sent` and only then
 * sends it. The catch-up route and `noticesOf` both read that same list, the one by cursor and the
 * other newest first, so whatever is stored there must be complete before it is sent.
 */
import { fields, text } from '../app/desktop/shared/read'
import type { Frame } from './gateway'
import { ok, type Routes, refuse } from './http'
import { sizeOf } from './media'
import { NOTICES, type Teacher } from './sample'

/** What a teacher sends. Anything beyond these fields travels too. */
export interface Broadcast {
  classId?: string | number
  messageId?: string
  messageType?: 'text' | 'notice' | 'notification' | 'audio' | 'file' | 'command'
  displayMode?: 'banner' | 'popup' | 'fullscreen' | 'daily_safety_fullscreen' | 'head_teacher_message_fullscreen'
  title?: string
  content?: string
  /** On the school's server, or absolute. */
  mediaUrl?: string
  fileName?: string
  fileType?: string
  fileSize?: number
  needsConfirmation?: boolean
  enableTTS?: boolean
  /** Seconds. */
  popupDuration?: number
  createdAt?: string
  expiresAt?: string
  setAsWallpaper?: boolean
  [detail: string]: unknown
}

// The client takes these from the frame itself and everything else from its metadata.
const IN_FRAME = new Set(
  (
    'messageId classId messageType displayMode title content mediaUrl fileName sender senderRole senderAvatar senderAccountId ' +
    'senderAvatarVersion needsConfirmation enableTTS ttsVoiceType popupDuration createdAt expiresAt setAsWallpaper'
  ).split(' '),
)

/**
 * The default page size and also its upper bound: a client that asks for 500 gets 100.
 */
const PAGE = 100

interface BroadcastNeeds {
  now(): number
  next(): number
  teacher: Teacher
  origin(): string
  send(classId: string | number, frame: Frame): number
  mayUse(token: string, classId: string): boolean
  changed(): void
}

/** Sends broadcasts and keeps them for classes that were away. */
export function createBroadcasts({ now, next, teacher, origin, send, mayUse, changed }: BroadcastNeeds) {
  // In the order of sending, so cursors rise from front to back. The catch-up route counts on
  // this, since it takes the last entry of a page as the next cursor.
  const sent: { cursor: number; classId: string; frame: Frame }[] = []
  // A new class's screen is not to be empty.
  const morning = NOTICES.map(([title, content], index) => ({
    id: `notice-${index + 1}`,
    title,
    content,
    createdAt: new Date(now() - (index + 1) * 600_000).toISOString(),
  }))

  const routes: Routes = {
    'GET /api/v2/desktop/broadcast-catch-up': ({ query, token }) => {
      const classId = query.get('classId') ?? ''
      if (!mayUse(token, classId)) return refuse(401, '登录已过期，请重新登录')
      const after = Number(query.get('afterId') ?? 0)
      const limit = Math.min(Number(query.get('limit') ?? PAGE), PAGE)
      // A command of this morning is not to be run at noon.
      const missed = sent.filter(({ cursor, frame, classId: to }) => to === classId && cursor > after && frame.messageType !== 'command')
      // With 250 missed messages and a limit of 100, the reply holds the oldest 100, `hasMore` is
      // true and `nextCursor` is the 100th's cursor, which the client sends back as `afterId`. An
      // empty page returns the cursor it was asked with, so the client keeps its place.
      const page = missed.slice(0, limit)
      return ok({
        items: page.map(({ frame: { type: _, metadata, ...item } }) => ({ ...item, metadata: JSON.stringify(metadata) })),
        nextCursor: String(page.at(-1)?.cursor ?? after),
        hasMore: missed.length > page.length,
      })
    },
  }

  return {
    routes,
    sent,
    /** Returns its message id. */
    broadcast({ classId = '', ...message }: Broadcast) {
      // One number serves both as the place in the catch-up order and as the default message id:
      // cursor 57 gives `m57`.
      const cursor = next()
      const at = new Date(now()).toISOString()
      // The order of the spread matters. Defaults stand before `message`, so a teacher's own
      // values replace them; `mediaUrl` stands after it, so that a path on the school's server is
      // made absolute. A URL that is absolute already keeps its host.
      const all = {
        messageId: `m${cursor}`,
        messageType: 'text',
        displayMode: 'banner',
        sender: `${teacher.name}老师`,
        senderRole: 'teacher',
        senderAvatar: teacher.avatar,
        senderAccountId: teacher.id,
        senderAvatarVersion: '1',
        createdAt: at,
        fileSize: sizeOf(message.mediaUrl),
        ...message,
        mediaUrl: message.mediaUrl && new URL(message.mediaUrl, origin()).href,
      }
      const entries = Object.entries(all).filter(([, value]) => value !== undefined)
      // Each field goes to exactly one place: names in `IN_FRAME` to the frame, the others, such
      // as `fileSize`, to the metadata. Metadata that the teacher gave is laid over these last, so
      // its keys win.
      const frame: Frame = {
        type: 'broadcast.message',
        classId: String(classId),
        ...Object.fromEntries(entries.filter(([name]) => IN_FRAME.has(name))),
        metadata: {
          ...Object.fromEntries(entries.filter(([name]) => !IN_FRAME.has(name) && name !== 'metadata')),
          ...fields(message.metadata),
        },
      }
      // Stored before it is sent, so that a class without a connection still finds it by catching
      // up. `gatewaySentAt` is put on the sent copy alone; the stored frame stays without it.
      sent.push({ cursor, classId: String(classId), frame })
      send(classId, { ...frame, gatewaySentAt: at })
      changed()
      return all.messageId
    },
    /** What the class's notice list shows. */
    noticesOf: (classId: number) => [
      ...sent
        .filter(({ classId: to, frame }) => to === String(classId) && ['text', 'notice', 'notification'].includes(text(frame.messageType)))
        .map(({ frame }) => ({
          id: frame.messageId,
          title: frame.title,
          content: frame.content,
          createdAt: frame.createdAt,
          expiresAt: frame.expiresAt,
        }))
        .reverse()
        .slice(0, 30),
      ...morning,
    ],
  }
}
