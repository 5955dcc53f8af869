/*
 * Receives what pupils write or say to their teacher and keeps it by class, oldest first. Written
 * messages arrive as a plain body and spoken ones as a form; both end in `take`, which checks
 * class and code before it stores anything. Recordings stay in memory with their message and are
 * served by its id.
 */
import { fields, firstText, text } from '../../app/desktop/shared/read'
import type { Ground } from '../ground'
import { type Call, ok, type Reply, refuse } from '../http'

declare module '../ground' {
  interface Features {
    studentMessages: ReturnType<typeof studentMessages>
  }
}

interface StudentMessage {
  id: number
  at: number
  /** Empty when it was spoken. */
  content: string
  /**
   * Left out when the message was written.
   */
  voice?: { bytes: Buffer; durationMs: number }
}

/** The school knows nobody by this code. */
const UNKNOWN_CODE = '000000'

/** What pupils write to their teacher, or say. */
export function studentMessages({ now, next, origin, classes, byClass, openRoutes, changed }: Ground) {
  const messagesOf = byClass(() => [] as StudentMessage[])
  const voicePath = (id: number) => `/uploads/student-voice/${id}.wav`

  /** Whoever knows an operator's code may write. */
  function take(sender: unknown, message: Pick<StudentMessage, 'content' | 'voice'>, said?: string): Reply {
    const classId = firstText(sender, 'classId')
    const code = firstText(sender, 'operatorCode')
    if (!classes.some(({ id }) => String(id) === classId)) return refuse(400, '没有这个班级')
    if (!code || code === UNKNOWN_CODE) return refuse(403, '操作码不正确，请重新输入')
    const id = next()
    messagesOf(classId).push({ id, at: now(), ...message })
    changed()
    return ok({ id }, { message: said })
  }

  async function takeVoice({ body, headers }: Call): Promise<Reply> {
    if (!Buffer.isBuffer(body)) return refuse(400, '没有收到语音')
    // `Response` does the parsing of the form. It needs the original content type, which holds the
    // boundary between the parts.
    const form = await new Response(new Uint8Array(body), { headers: { 'Content-Type': text(headers['content-type']) } }).formData()
    // The remaining fields have the names that `take` reads from a written message's body.
    const { audio, ...sender } = Object.fromEntries(form)
    // A plain text field called `audio` is a string and is refused here.
    if (!(audio instanceof File)) return refuse(400, '没有收到语音')
    const voice = { bytes: Buffer.from(await audio.arrayBuffer()), durationMs: Number(sender.durationMs) }
    return take(sender, { content: '', voice }, '语音消息已发送给老师')
  }

  openRoutes({
    'POST /api/v2/student-messages/from-student': ({ body }) => take(body, { content: text(fields(body).content) }),
    'POST /api/v2/student-messages/from-student-audio-upload': takeVoice,
    'GET /uploads/student-voice/:file': ({ part }) => {
      // Searches all classes, as the address names none. A written message has no voice, so its id
      // gives 404.
      const voice = classes.flatMap(({ id }) => messagesOf(id)).find(({ id }) => part.file === `${id}.wav`)?.voice
      return voice ? { headers: { 'Content-Type': 'audio/wav' }, body: voice.bytes } : refuse(404, '没有这段语音')
    },
  })

  // `of` gives the stored messages with their sound; `onDesk` puts an address in place of the
  // bytes. It reverses a new list, so the stored order stays.
  return {
    of: messagesOf,
    /** The newest first. */
    onDesk: (classId: number) =>
      messagesOf(classId)
        .map(({ id, at, content, voice }) => ({
          id,
          at,
          content,
          voice: voice && { ...voice, bytes: undefined, url: origin() + voicePath(id) },
        }))
        .reverse(),
  }
}
