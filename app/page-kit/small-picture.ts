import { html, type TemplateResult } from 'lit-html'
import { ref } from 'lit-html/directives/ref.js'
import { assign } from '../desktop/shared/assign'

/** How many points a preview has across its shorter side, also on the sharpest screen. */
const POINTS = 240

/** Each photo is decoded whole before it is small, and takes 190 MB meanwhile: one waits for the other. */
let last: Promise<unknown> = Promise.resolve()

/**
 * A picture that is shown small. Drawn on a canvas, since an `img` keeps all points of a phone's photo for as long as it is seen.
 * It has the class `missing` until it is there.
 */
export function smallPicture(address: string): TemplateResult {
  const begin = (canvas?: Element) => {
    if (!(canvas instanceof HTMLCanvasElement) || canvas.dataset.address === address) return
    canvas.dataset.address = address
    canvas.classList.add('missing')
    const image = new Image()
    image.onload = () => {
      last = last.then(() => draw(canvas, image)).catch((error) => console.warn('[pictures] no preview:', error))
    }
    image.src = address
  }
  return html`<canvas class="missing" ${ref(begin)}></canvas>`
}

async function draw(canvas: HTMLCanvasElement, image: HTMLImageElement): Promise<void> {
  if (!canvas.isConnected || canvas.dataset.address !== image.getAttribute('src')) return
  // A drawing may have no size of its own.
  const [width, height] = [image.naturalWidth || POINTS, image.naturalHeight || POINTS]
  const scale = Math.min(1, POINTS / Math.min(width, height))
  const size = { resizeWidth: Math.ceil(width * scale), resizeHeight: Math.ceil(height * scale) }
  const bitmap = await createImageBitmap(image, { ...size, resizeQuality: 'medium' })
  assign(canvas, { width: size.resizeWidth, height: size.resizeHeight })
  canvas.getContext('2d')?.drawImage(bitmap, 0, 0)
  bitmap.close()
  canvas.classList.remove('missing')
}
