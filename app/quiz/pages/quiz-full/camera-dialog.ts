import { html } from 'lit-html'
import { type CameraState, cameraChoice, cameraPicture, createCamera, firstPicture } from '../../../media/kit/camera'
import { icon } from '../../../page-kit/icons'
import type { Dialogs } from './dialogs'
import type { QuizConsole } from './quiz-console'
import type { Call } from './quiz-requests'

const QUALITY = 0.88

/** Takes a question from paper, with the classroom's document camera. */
export function createCameraDialog({ dialogs, quiz, call }: { dialogs: Dialogs; quiz: QuizConsole; call: Call }) {
  const camera = createCamera({
    video: { width: { ideal: 1920 }, height: { ideal: 1080 } },
    opened: '对准题目，拍摄后即可使用。',
    show(state) {
      now = state
      dialogs.draw()
    },
  })
  let now: CameraState = camera.state()
  /** Rises when the dialog closes: a photo that is still being kept is no longer wanted. */
  let opening = 0

  async function takePhoto(): Promise<void> {
    const own = opening
    const video = await firstPicture(dialog.element.querySelector('video'))
    if (own !== opening) return
    const canvas = document.createElement('canvas')
    canvas.width = video.videoWidth
    canvas.height = video.videoHeight
    canvas.getContext('2d')?.drawImage(video, 0, 0)
    const photo = call('image', { dataUrl: canvas.toDataURL('image/jpeg', QUALITY) })
    if (await quiz.holdLater(photo, 'camera', () => own === opening)) dialog.close()
  }

  const message = ({ phase, message }: CameraState) =>
    phase === 'error' ? `${message || '摄像头不可用，请检查权限。'}也可以使用“上传题目”。` : message

  const dialog = dialogs.add(
    'camera-dialog',
    '拍照出题',
    () => html`
      <div class="film">${cameraPicture(now, camera.stop)}</div>
      <p role="status">${message(now)}</p>
      <div class="buttons">
        ${cameraChoice(now, camera.select)}
        <button class="button" ?disabled=${now.phase !== 'on'} @click=${() => quiz.attempt(takePhoto)}>${icon('camera')}拍摄并使用</button>
      </div>`,
    () => {
      opening++
      camera.stop()
    },
  )

  return () => {
    dialog.open()
    void camera.start()
  }
}
