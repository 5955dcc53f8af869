import type { BrowserWindow } from 'electron'
import { parseRemoteCommandContent } from '../../broadcast/shared/broadcast-message'
import type { MainWindowControl } from '../../desktop/main/main-window'
import { type Announcer, sendWhenLoaded } from '../../desktop/main/pushes'
import type { Outcome } from '../../desktop/shared/outcome'
import { type Fields, fields, first, firstText } from '../../desktop/shared/read'
import type { CameraControlCommand } from '../shared/channels'

/** Frames that the main window's page deals with: files, and the camera. */
export function createMainWindowFrames({
  announcer,
  mainWindow,
}: {
  announcer: Announcer
  mainWindow: Pick<MainWindowControl, 'current' | 'createMainWindow'>
}) {
  /** Nothing sent to a page that is still loading would be heard. */
  function deliver(push: (window: BrowserWindow) => void): void {
    if (!mainWindow.current()) mainWindow.createMainWindow()
    const window = mainWindow.current()
    if (window) sendWhenLoaded(window, () => push(window))
  }

  return {
    fileTransfer: (frame: Fields) => deliver((window) => announcer.pushToWindow(window, 'file-transfer-signal', frame)),

    cameraSignal(frame: Fields): void {
      console.info('[gateway] camera signal:', {
        signal: frame.signal,
        classId: first(frame, 'targetClass', 'classId', 'fromClassId'),
        viewer: first(frame, 'viewerId', 'fromSessionId'),
        carries: ['offer', 'answer', 'candidate'].filter((part) => frame[part]),
      })
      deliver((window) => announcer.pushToWindow(window, 'camera-signal', frame))
    },

    /** Passes a teacher's camera command on. The camera itself tells the teacher how it went. */
    dispatchCameraControlToRenderer(message: object): Outcome<{ action: string }> {
      const command = cameraControlCommand(fields(message))
      if (!command.action) return { success: false, message: 'Camera control action is missing' }
      deliver((window) => announcer.pushToWindow(window, 'camera-control', command))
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
