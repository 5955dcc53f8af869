import { ask, listen, tell } from '../../../page-kit/channels'
import type { Delivery } from '../../shared/channels'
import { createCameraControl } from './camera-control'
import { createFileTransferReceiver } from './file-transfer-receiver'

const known = ask('get-ice-servers')
const iceServers = () => known
const camera = createCameraControl(iceServers)
const receiveFiles = createFileTransferReceiver(iceServers)

/** Says at once that something has come; what becomes of it, the teacher is told. */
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

// The browser gets its part for cameras and microphones ready, and opens none.
void navigator.mediaDevices.enumerateDevices()
