import { assign } from '../../../desktop/shared/assign'
import { LESSON_MS } from '../../../desktop/shared/lesson-length'
import { tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { pause } from '../../../page-kit/pause'
import { surface } from '../../../page-kit/redraw'
import { whenLeft } from '../../../page-kit/when-left'
import type { ScreenCaptureAction } from '../../shared/channels'
import { createCropFrame, inPixels, type Region } from '../crop-frame'

const LEAST_REGION = 10
const TOOLBAR_GAP = 10
/** How long the stream may still show what was on the screen before. */
const SETTLE_MS = 100

const snapshot = element('screen') as HTMLCanvasElement
const layer = element('layer')
const toolbar = element('toolbar')
const [preview, askAi] = ['preview', 'ask'].map((id) => element(id) as HTMLButtonElement) as [HTMLButtonElement, HTMLButtonElement]
let region: Region | undefined

const cancel = () => tell('capture-cancel')

/** Freezes the screen: one frame is taken, and nothing is filmed after that. */
async function init(): Promise<void> {
  const stream = await navigator.mediaDevices.getDisplayMedia({ video: { width: { max: 4000 }, height: { max: 4000 } }, audio: false })
  try {
    const video = assign(document.createElement('video'), { srcObject: stream, muted: true })
    await video.play()
    await pause(SETTLE_MS)
    snapshot.width = video.videoWidth
    snapshot.height = video.videoHeight
    snapshot.getContext('2d')?.drawImage(video, 0, 0)
  } finally {
    for (const track of stream.getTracks()) track.stop()
  }
  tell('capture-ready')
}

const crop = createCropFrame({
  layer,
  least: LEAST_REGION,
  drawing(drawn) {
    region = undefined
    element('tip').hidden = true
    placeToolbar(drawn)
  },
  drawn(drawn) {
    region = drawn
    toolbar.hidden = !drawn
  },
})

/** Puts the toolbar below what is chosen, or above it where there is no room. */
function placeToolbar({ left, top, width, height }: Region): void {
  toolbar.hidden = width === 0 || height === 0
  const { clientWidth, clientHeight } = layer
  const [right, bottom] = [(left + width) * clientWidth, (top + height) * clientHeight]
  const below = bottom + TOOLBAR_GAP
  const isRoom = below + toolbar.offsetHeight <= clientHeight
  toolbar.style.left = `${Math.max(0, right - toolbar.offsetWidth)}px`
  toolbar.style.top = `${isRoom ? below : Math.max(0, top * clientHeight - TOOLBAR_GAP - toolbar.offsetHeight)}px`
}

async function confirmCapture(action: ScreenCaptureAction): Promise<void> {
  if (!region || preview.disabled) return
  preview.disabled = askAi.disabled = true
  if (action === 'ask-ai') askAi.textContent = '发送中...'
  else preview.textContent = '处理中...'
  const part = inPixels(region, snapshot)
  const { canvas, context } = surface(part)
  context.drawImage(snapshot, part.x, part.y, part.width, part.height, 0, 0, part.width, part.height)
  const picture = await canvas.convertToBlob({ type: 'image/png' })
  tell('capture-complete', { picture: new Uint8Array(await picture.arrayBuffer()), action })
}

const fail = (error: unknown) => {
  console.error('[capture]', error)
  cancel()
}
const confirm = (action: ScreenCaptureAction) => confirmCapture(action).catch(fail)

preview.onclick = () => confirm('preview')
askAi.onclick = () => confirm('ask-ai')
element('leave').onclick = cancel
const showTip = () => {
  element('tip').hidden = false
}
element('again').onclick = () => {
  crop.reset()
  showTip()
}
layer.addEventListener('pointercancel', showTip)
window.addEventListener('keydown', ({ key }) => {
  if (key === 'Escape') cancel()
  if (key === 'Enter') void confirm('preview')
})
// A teacher may explain the question that stands out there. After that, a picture of the screen would hide the screen itself.
whenLeft(LESSON_MS, cancel)
init().catch(fail)
