import { ask, listen, tell } from '../../../page-kit/channels'
import type { Delivery } from '../../shared/channels'
import { createCameraControl } from './camera-control'
import { createFileTransferReceiver } from './file-transfer-receiver'

const known = ask('get-ice-servers')
const iceServers = () => known
const camera = createCameraControl(iceServers)
const receiveFiles = createFileTransferReceiver(iceServers)

/** Tells the main process at once that something has come, and works on it. The teacher is told what becomes of it. */
const takeUp =
  <Content>(work: (content: Content) => Promise<void>) =>
  ({ delivery, content }: Delivery<Content>) => {
    tell('teacher-link-heard', delivery)
    work(content).catch((error) => console.error('[teacher-link]', error))
  }

listen('camera-signal', takeUp(camera.handleCameraSignal))
listen('camera-control', takeUp(camera.handleCameraControl))
listen('file-transfer-signal', takeUp(receiveFiles))
listen('v2-watch-audio-enabled', camera.setWatchAudioEnabled)

// This makes the browser get ready for cameras and microphones, but opens none.
void navigator.mediaDevices.enumerateDevices()
