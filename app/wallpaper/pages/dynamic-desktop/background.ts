import { assign } from '../../../desktop/shared/assign'
import type { DynamicDesktopSettings } from '../../../display-settings/shared/desktop-settings'
import type { DesktopBackground } from '../../shared/snapshot'

const SIZES: Readonly<Record<number, string>> = { 0: 'auto', 1: 'auto', 2: '100% 100%', 3: 'contain' }
/** After this time, a picture that could not be read is asked for again. The main process asks Windows no more often. */
const RETRY_MS = 65_000

/** A picture is made so many pixels wide and high to find its mean colour: enough to tell light from dark. */
const SAMPLES = 16

let request = 0

/** Themes have their own pictures in the style sheet; `system` shows the one that Windows itself has there. */
export async function showBackground(
  theme: DynamicDesktopSettings['theme'],
  read: (() => Promise<DesktopBackground>) | undefined,
  seen: (colour: string) => void,
): Promise<void> {
  const ticket = ++request
  const { style } = document.body
  if (theme !== 'system' || !read) {
    for (const part of ['image', 'color', 'size', 'repeat', 'position']) style.removeProperty(`background-${part}`)
    return
  }
  // The old picture stays until the next one has come: Windows tells of a change with each of its settings.
  const background = await read().catch(() => undefined)
  if (ticket !== request) return
  if (background?.color === undefined) {
    setTimeout(() => ticket === request && void showBackground(theme, read, seen), RETRY_MS)
    return
  }
  const { image, color, position = 4 } = background
  style.backgroundSize = SIZES[position] ?? 'cover'
  style.backgroundRepeat = position === 1 ? 'repeat' : 'no-repeat'
  style.backgroundPosition = 'center'
  style.backgroundColor = color
  style.backgroundImage = image ? `url("${image}")` : ''
  const mean = image ? await meanOf(image).catch(() => color) : color
  if (ticket === request) seen(mean)
}

/** The colour of a whole picture, `#rrggbb`. */
async function meanOf(address: string): Promise<string> {
  const picture = new Image()
  picture.src = address
  await picture.decode()
  const canvas = assign(document.createElement('canvas'), { width: SAMPLES, height: SAMPLES })
  const context = canvas.getContext('2d') as CanvasRenderingContext2D
  context.imageSmoothingQuality = 'high'
  context.drawImage(picture, 0, 0, SAMPLES, SAMPLES)
  const { data } = context.getImageData(0, 0, SAMPLES, SAMPLES)
  const mean = [0, 1, 2].map((channel) => data.reduce((sum, part, index) => sum + (index % 4 === channel ? part : 0), 0) / SAMPLES ** 2)
  return `#${mean.map((part) => Math.round(part).toString(16).padStart(2, '0')).join('')}`
}
