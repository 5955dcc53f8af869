import { STATUS_CODES } from 'node:http'
import type { Connection } from '../../connection/main/connection'
import type { Speaker } from '../../desktop/main/channels'
import { text } from '../../desktop/shared/read'
import type { AiAnswerNews } from '../shared/channels'
import { type AssistantFeedback, buildStreamErrorFeedback, connectionFeedback, emptyFeedback, readErrorResponse } from '../shared/feedback'
import { createAnswerReader } from './answer-reader'
import { chatRequest } from './chat-request'
import type { Chats } from './chats'

/** Some models think for minutes before they say a word. A line that has gone dead is noticed sooner. */
const SILENCE_MS = 10 * 60_000

type Asked = { id: number; chatId: string; model: string }
type Tell = (news: Partial<AiAnswerNews>) => void

/** Has models answer, each in the chat that has asked it. */
export function createAnswers({
  connection,
  chats,
}: {
  connection: Pick<Connection, 'requestStream' | 'classId' | 'onLogin'>
  chats: Chats
}) {
  const running = new Map<AbortController, string>()
  const stop = (chatId?: string) => {
    for (const [request, own] of running) if (!chatId || own === chatId) request.abort()
  }
  connection.onLogin('left', () => stop())

  async function listen({ chatId, model }: Asked, tell: Tell, signal: AbortSignal): Promise<AssistantFeedback | undefined> {
    const messages = chats.find(chatId)?.messages ?? []
    const picturePath = (name: string) => chats.picturePath(chatId, name)
    const classId = text(connection.classId()) || null
    const { headers, body } = await chatRequest({ model, classId, messages, picturePath })
    const reply = await connection.requestStream({
      method: 'POST',
      path: '/ai-assistant/chat',
      headers,
      body,
      silenceMs: SILENCE_MS,
      signal,
    })
    if (!reply.success) {
      const { status, message, body: said } = reply
      return status ? readErrorResponse(status, STATUS_CODES[status] ?? '', said) : connectionFeedback(message)
    }
    const read = createAnswerReader()
    let answer = ''
    let latest = ''
    let isDone = false
    try {
      for await (const bytes of reply.stream) {
        const piece = read(bytes)
        answer += piece.words
        if (piece.status && 'text' in piece.status) latest = piece.status.text
        isDone ||= piece.isDone
        if (piece.words || piece.status) tell({ words: piece.words, status: piece.status })
        if (piece.error) return { ...buildStreamErrorFeedback(piece.error) }
      }
    } catch (error) {
      console.warn('[ai-assistant] the answer was cut:', error)
      // Some schools leave the line open after the last word.
      if (!isDone) return connectionFeedback('与学校服务器的连接断了，回答没有传完，请再问一次')
    }
    if (!answer.trim()) return emptyFeedback(latest)
    chats.add(chatId, { role: 'assistant', content: answer })
    return undefined
  }

  return {
    /** The question is the chat's last one. */
    async answer(asked: Asked, speaker: Speaker): Promise<void> {
      const request = new AbortController()
      running.set(request, asked.chatId)
      const tell: Tell = (news) => speaker.reply('ai-answer', { id: asked.id, words: '', ...news })
      const feedback = await listen(asked, tell, request.signal).catch((error) => {
        console.error('[ai-assistant] no answer:', error)
        return connectionFeedback('')
      })
      running.delete(request)
      if (!request.signal.aborted) tell({ end: { feedback, chats: chats.all() } })
    },
    /** Those of one chat, or all. */
    stop,
  }
}
