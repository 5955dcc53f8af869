import type { Connection } from '../../connection/main/connection'
import { failureText } from '../../connection/shared/envelope'
import type { Clock } from '../../desktop/main/clock'
import { type Fields, firstText, text } from '../../desktop/shared/read'
import { type BroadcastMessage, broadcastMessageId, type Id, normalizeGatewayMessage } from '../shared/broadcast-message'
import { type BroadcastIntake, COMMAND_FAILED } from './broadcast-intake'
import type { BroadcastMemory } from './broadcast-memory'

/** How a teacher's command ended. Anything but `success: false` counts as done. */
export type SystemControlResult = { success?: boolean; message?: string; [field: string]: unknown } | undefined

export interface BroadcastFrameNeeds {
  clock: Clock
  connection: Pick<Connection, 'readAuthData'>
  intake: Pick<BroadcastIntake, 'processGatewayBroadcast' | 'sendBroadcastDisplayedAck'>
  memory: Pick<BroadcastMemory, 'wasBroadcastProcessed' | 'rememberBroadcastProcessed'>
  executeRemoteSystemControlAction: (action: string, message: BroadcastMessage) => Promise<SystemControlResult>
}

/** Takes the frames of kind `broadcast.message`: teachers' commands, and messages to the class. */
export function createBroadcastFrames(needs: BroadcastFrameNeeds) {
  const { clock, connection, memory } = needs
  const { processGatewayBroadcast, sendBroadcastDisplayedAck } = needs.intake
  // A command may take seconds, and its sender repeats it when no answer comes.
  const running = new Set<string>()

  const savedClass = (): Id => connection.readAuthData()?.classId ?? ''

  /** Runs a command once and tells its sender how it ended. */
  async function runCommand(frame: Fields, action: string, message: BroadcastMessage): Promise<void> {
    const messageId = idOf(frame, message)
    const classId = savedClass() || message.classId
    const refuse = (reason?: string) => sendBroadcastDisplayedAck(frame, 'failed', reason || COMMAND_FAILED)

    if (memory.wasBroadcastProcessed(classId, messageId)) return sendBroadcastDisplayedAck(frame, 'received')
    const key = messageId && `${classId} ${messageId}`
    if (running.has(key)) return
    if (key) running.add(key)
    try {
      const result = await needs.executeRemoteSystemControlAction(action, message)
      if (result?.success === false) return refuse(result.message)
      await memory.rememberBroadcastProcessed(classId, messageId)
      sendBroadcastDisplayedAck(frame, 'received')
    } catch (error) {
      console.error('[gateway] remote command failed:', error)
      refuse(failureText(error, ''))
    } finally {
      running.delete(key)
    }
  }

  return async (frame: Fields): Promise<void> => {
    const message = normalizeGatewayMessage(frame, { classId: savedClass(), now: clock.now() })
    const action = message.type === 'command' && firstText(message, 'command', 'action', 'title')
    if (action) return runCommand(frame, action, message)

    await processGatewayBroadcast(frame)
  }
}

/** The id by which a repeated frame is recognised, wherever it stands. */
const idOf = (frame: Fields, message: BroadcastMessage) => broadcastMessageId(frame) || text(message.id)
