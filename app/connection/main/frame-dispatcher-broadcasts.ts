import { type BroadcastMessage, type Id, normalizeGatewayMessage } from '../../broadcast/shared/broadcast-message'
import type { Clock } from '../../desktop/main/clock'
import { type Fields, fields, firstText, text } from '../../desktop/shared/read'
import type { AuthData } from '../shared/auth'

/** How a teacher's command ended. Anything but `success: false` counts as done. */
export type SystemControlResult = { success?: boolean; message?: string; [field: string]: unknown } | undefined

export interface BroadcastFrameNeeds {
  clock: Clock
  readAuthData: () => AuthData | null
  /** The broadcast feature: it shows messages and remembers which were dealt with. */
  broadcasts: {
    processGatewayBroadcast(frame: Fields): Promise<boolean>
    wasBroadcastProcessed(classId: Id, messageId: Id): boolean
    rememberBroadcastProcessed(classId: Id, messageId: Id): void
    sendBroadcastDisplayedAck(frame: Fields, status: 'received' | 'failed', errorMessage?: string): void
  }
  /** Reminders that the PC plays by itself; the server sends each of them as well. */
  localReminders: {
    shouldSuppressRemoteBroadcast(frame: Fields): boolean
    noteRemoteBroadcastProcessed(frame: Fields): void
  }
  executeRemoteSystemControlAction: (action: string, message: BroadcastMessage) => Promise<SystemControlResult>
}

/** Takes the frames of kind `broadcast.message`: teachers' commands, and messages to the class. */
export function createBroadcastFrames(needs: BroadcastFrameNeeds) {
  const { clock, readAuthData, broadcasts, localReminders } = needs
  // A command may take seconds, and its sender repeats it when no answer comes.
  const running = new Set<string>()

  const savedClass = (): Id => readAuthData()?.classId ?? ''

  /** Runs a command once and tells its sender how it ended. */
  async function runCommand(frame: Fields, action: string, message: BroadcastMessage): Promise<void> {
    const ownClass = savedClass()
    const { messageId } = message
    const classId = ownClass || message.classId
    const refuse = (reason?: string) => broadcasts.sendBroadcastDisplayedAck(frame, 'failed', reason || 'Command execution failed')

    if (!refusesOtherClasses(action, message) && text(message.classId) && text(message.classId) !== text(ownClass)) {
      return refuse('此指令发给了其他班级，本机未执行')
    }
    if (broadcasts.wasBroadcastProcessed(classId, messageId)) return broadcasts.sendBroadcastDisplayedAck(frame, 'received')
    const key = text(messageId) && `${classId} ${messageId}`
    if (running.has(key)) return
    if (key) running.add(key)
    try {
      const result = await needs.executeRemoteSystemControlAction(action, message)
      if (result?.success === false) return refuse(result.message)
      broadcasts.rememberBroadcastProcessed(classId, messageId)
      broadcasts.sendBroadcastDisplayedAck(frame, 'received')
    } catch (error) {
      console.error('[gateway] remote command failed:', error)
      refuse(error instanceof Error ? error.message : undefined)
    } finally {
      running.delete(key)
    }
  }

  return async (frame: Fields): Promise<void> => {
    const message = normalizeGatewayMessage(frame, { classId: savedClass(), now: clock.now() })
    const action = message.message_type === 'command' && firstText(message, 'command', 'action', 'title')
    if (action) return runCommand(frame, action, message)

    if (localReminders.shouldSuppressRemoteBroadcast(frame)) {
      broadcasts.rememberBroadcastProcessed(savedClass() || message.classId, message.messageId)
      broadcasts.sendBroadcastDisplayedAck(frame, 'received')
      console.info('[gateway] reminder already played here:', message.messageId)
      return
    }
    if (await broadcasts.processGatewayBroadcast(frame)) localReminders.noteRemoteBroadcastProcessed(frame)
  }
}

/** The arguments of a command: a JSON object in its content, else an empty record. */
export function parseRemoteCommandContent(message: Fields | BroadcastMessage): Fields {
  try {
    return fields(JSON.parse(String(fields(message).content)))
  } catch {
    return {}
  }
}

/** These compare the class of their arguments themselves and say what is wrong in words of their own. */
function refusesOtherClasses(action: string, message: BroadcastMessage): boolean {
  const application = firstText(parseRemoteCommandContent(message), 'appId', 'app_id') || firstText(message, 'appId')
  return action.startsWith('classroom_') || application.toLowerCase() === 'paper_grading'
}
