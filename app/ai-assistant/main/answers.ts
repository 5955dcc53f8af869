import { STATUS_CODES } from 'node:http'
import type { Connection } from '../../connection/main/connection'
import type { Speaker } from '../../desktop/main/channels'
import type { Clock } from '../../desktop/main/clock'
import { text } from '../../desktop/shared/read'
import { meantForPeople } from '../../questions/shared/model-answer'
import type { AiAnswerNews } from '../shared/channels'
import { type AssistantFeedback, buildStreamErrorFeedback, connectionFeedback, emptyFeedback, readErrorResponse } from '../shared/feedback'
import { createAnswerReader } from './answer-reader'
import { chatRequest } from './chat-request'
import type { Chats } from './chats'

/** How long a model may be silent: some think for minutes before their first word. A dead line is noticed sooner. */
const SILENCE_MS = 10 * 60_000
/** How long the line may stay open after the last word, as some schools leave it. */
const FAREWELL_MS = 2000

type Asked = { id: number; chatId: string; model: string }
type Tell = (news: Partial<AiAnswerNews>) => void

/** Has models answer, each in the chat that has asked it. */
export function createAnswers({
  clock,
  connection,
  chats,
}: {
  clock: Clock
  connection: Pick<Connection, 'requestStream' | 'classId' | 'onLogin'>
  chats: Chats
}) {
  /** The answers under way. */
  const running = new Map<AbortController, { chatId: string; tell: Tell }>()
  const stop = (chatId?: string) => {
    for (const [request, own] of running) {
      if (chatId && own.chatId !== chatId) continue
      running.delete(request)
      request.abort()
    }
  }
  connection.onLogin('left', () => {
    // The page may outlast the login.
    const feedback = connectionFeedback('班级已切换，回答没有传完')
    for (const { tell } of running.values()) tell({ end: { feedback, chats: chats.all() } })
    stop()
  })

  async function listen({ chatId, model }: Asked, tell: Tell, request: AbortController): Promise<AssistantFeedback | undefined> {
    // The next question may join the chat while this one is still on its way.
    const messages = [...(chats.find(chatId)?.messages ?? [])]
    const picturePath = (name: string) => chats.picturePath(chatId, name)
    const classId = text(connection.classId()) || null
    const { headers, body } = await chatRequest({ model, classId, messages, picturePath })
    const reply = await connection.requestStream({
      method: 'POST',
      path: '/ai-assistant/chat',
      headers,
      body,
      silenceMs: SILENCE_MS,
      signal: request.signal,
    })
    if (!reply.success) {
      const { status, message, body: said } = reply
      return status ? readErrorResponse(status, STATUS_CODES[status] ?? '', said) : connectionFeedback(message)
    }
    const read = createAnswerReader()
    let answer = ''
    let latest = ''
    let isWhole = false
    let isDone = false
    let cancelFarewell = () => {}
    try {
      for await (const bytes of reply.stream) {
        const piece = read(bytes)
        answer += piece.words
        if (piece.words || piece.isWhole) isWhole = piece.isWhole
        if (piece.status && 'text' in piece.status) latest = piece.status.text
        if (piece.isDone && !isDone) {
          isDone = true
          cancelFarewell = clock.after(FAREWELL_MS, () => request.abort())
        }
        if (piece.words || piece.status) tell({ words: piece.words, status: piece.status })
        if (piece.error) return { ...buildStreamErrorFeedback(piece.error) }
      }
    } catch (error) {
      if (!isWhole) {
        console.warn('[ai-assistant] the answer was cut:', error)
        return connectionFeedback('与学校服务器的连接断了，回答没有传完，请再问一次')
      }
    } finally {
      cancelFarewell()
    }
    if (!meantForPeople(answer)) return emptyFeedback(latest)
    chats.add(chatId, { role: 'assistant', content: answer })
    return undefined
  }

  return {
    /** Has a model answer the last question of a chat. */
    async answer(asked: Asked, speaker: Speaker): Promise<void> {
      const request = new AbortController()
      const tell: Tell = (news) => speaker.reply('ai-answer', { id: asked.id, words: '', ...news })
      running.set(request, { chatId: asked.chatId, tell })
      const feedback = await listen(asked, tell, request).catch((error) => {
        console.error('[ai-assistant] no answer:', error)
        return connectionFeedback('')
      })
      if (running.delete(request)) tell({ end: { feedback, chats: chats.all() } })
    },
    /** Ends the answers of one chat, or all. */
    stop,
  }
}
