import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import { multipart } from '../../desktop/main/multipart'
import { told } from '../../desktop/main/told'
import { failure } from '../../desktop/shared/outcome'
import { fields, number, text } from '../../desktop/shared/read'
import { normalizePhrases } from '../shared/phrases'
import { customPhrases } from '../shared/settings'

/** A voice of two minutes has to get through a school's slow line. */
const UPLOAD_TIMEOUT_MS = 180_000

/** Shown when nobody knows whether the school has a message: one that comes twice is better than none. */
const NO_ANSWER = '老师可能没有收到，请再发一次或拨打老师'

/** What pupils tell their teacher without a call: a word, or their voice. */
export function createContact(
  { clock, settings, channels, senders }: Core,
  { connection }: { connection: Pick<Connection, 'request' | 'readAuthData'> },
): void {
  const page = senders.page('contact-teacher')
  const ownClass = () => text(connection.readAuthData()?.classId)
  const send = async (question: Parameters<typeof connection.request>[0]) => {
    const answer = await connection.request({ ...open, ...question })
    return !answer.success && answer.cause === 'unconfirmed' ? failure(NO_ANSWER) : answer
  }
  // The school knows by the operator's code who may write.
  const open = { method: 'POST', credentials: [], explicit: true } as const

  channels.answer('get-contact-teacher-custom-phrases', page, () => ({ success: true, data: settings.get(customPhrases) }))
  channels.answer(
    'save-contact-teacher-custom-phrases',
    page,
    told((phrases) => {
      const data = normalizePhrases(phrases)
      settings.set(customPhrases, data)
      return { success: true as const, data }
    }, '保存联系老师快捷语失败'),
  )

  channels.answer('submit-student-message', page, (message) => {
    const classId = ownClass()
    const { content, operatorCode } = fields(message)
    if (!classId) return failure('还没有登录班级，请登录后再发送')
    if (!text(content) || !text(operatorCode)) return failure('请填写消息和操作码')
    return send({
      path: '/student-messages/from-student',
      body: { classId, content: text(content), operatorCode: text(operatorCode) },
      failed: '文字消息发送失败，请重试。',
    })
  })

  channels.answer('submit-student-voice', page, (voice) => {
    const classId = ownClass()
    const { bytes, durationMs, operatorCode } = fields(voice)
    if (!classId) return failure('无法获取班级信息，请重新登录后再试。')
    if (!(bytes instanceof Uint8Array) || !text(operatorCode)) return failure('语音处理失败，请重新录制后再试。')
    const type = 'audio/wav'
    return send({
      path: '/student-messages/from-student-audio-upload',
      timeoutMs: UPLOAD_TIMEOUT_MS,
      ...multipart(
        { classId, operatorCode: text(operatorCode), durationMs: String(Math.round(number(durationMs)) || 0), mimeType: type },
        { field: 'audio', name: `student-voice-${clock.now()}.wav`, type, bytes },
      ),
      failed: '语音消息发送失败，请重试。',
    })
  })
}
