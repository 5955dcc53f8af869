import { parseRemoteCommandContent } from '../../broadcast/shared/broadcast-message'
import type { MainWindowControl } from '../../desktop/main/main-window'
import type { Outcome } from '../../desktop/shared/outcome'
import { type Fields, fields, first, firstText } from '../../desktop/shared/read'
import type { CameraControlCommand } from '../shared/channels'

/** Frames that the main window's page deals with: files, and the camera. */
export function createMainWindowFrames({ pushToDashboard }: Pick<MainWindowControl, 'pushToDashboard'>) {
  return {
    fileTransfer: (frame: Fields) => pushToDashboard('file-transfer-signal', frame),

    cameraSignal(frame: Fields): void {
      console.info('[gateway] camera signal:', {
        signal: frame.signal,
        classId: first(frame, 'targetClass', 'classId', 'fromClassId'),
        viewer: first(frame, 'viewerId', 'fromSessionId'),
        carries: ['offer', 'answer', 'candidate'].filter((part) => frame[part]),
      })
      pushToDashboard('camera-signal', frame)
    },

    /** Passes a teacher's camera command on. The camera itself tells the teacher how it went. */
    dispatchCameraControlToRenderer(message: object): Outcome<{ action: string }> {
      const command = cameraControlCommand(fields(message))
      if (!command.action) return { success: false, message: 'Camera control action is missing' }
      pushToDashboard('camera-control', command)
      return { success: true, action: command.action }
    },
  }
}

function cameraControlCommand(message: Fields): CameraControlCommand {
  const metadata = fields(message.metadata)
  const given = parseRemoteCommandContent(message)
  const sources = [given, metadata, message]
  const either = (...names: string[]) => sources.map((source) => firstText(source, ...names)).find(Boolean) ?? ''
  return {
    ...metadata,
    ...given,
    ...message,
    type: 'camera-control',
    action: either('cameraAction', 'action'),
    requestId: either('requestId') || firstText(message, 'messageId', 'message_id'),
    deviceId: either('deviceId', 'device_id'),
  }
}
