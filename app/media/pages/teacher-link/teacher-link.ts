import { ask, listen, tell } from '../../../page-kit/channels'
import { createCameraControl } from './camera-control'
import { createFileTransferReceiver } from './file-transfer-receiver'

const known = ask('get-ice-servers')
const iceServers = () => known
const camera = createCameraControl(iceServers)
const receiveFiles = createFileTransferReceiver(iceServers)

/** Says at once that something has come; what becomes of it, the teacher is told. */
const heard = (delivery: number, work: Promise<void>) => {
  tell('teacher-link-heard', delivery)
  work.catch((error) => console.error('[teacher-link]', error))
}

listen('camera-signal', (frame, delivery) => heard(delivery, camera.handleCameraSignal(frame)))
listen('camera-control', (command, delivery) => heard(delivery, camera.handleCameraControl(command)))
listen('file-transfer-signal', (frame, delivery) => heard(delivery, receiveFiles(frame)))
listen('v2-watch-audio-enabled', camera.setWatchAudioEnabled)
