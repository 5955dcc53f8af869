import { surface } from '../../../page-kit/redraw'
import type { PictureSheet, PictureSize } from '../../shared/pictures'

const QUALITY = 0.9
const NAME_GAP = 10

/** Draws pictures side by side. Rejects when one of them is none. */
export async function drawSheet({ width, height, pictures }: PictureSheet): Promise<{ picture: Blob } & PictureSize> {
  const { canvas, context } = surface({ width, height })
  context.fillStyle = 'white'
  context.fillRect(0, 0, width, height)
  context.imageSmoothingQuality = 'high'
  context.font = '26px sans-serif'
  context.textAlign = 'right'
  context.textBaseline = 'middle'
  context.fillStyle = 'black'
  for (const { x, y, name, bytes, ...size } of pictures) {
    const bitmap = await createImageBitmap(new Blob([bytes]))
    context.drawImage(bitmap, x, y, size.width, size.height)
    bitmap.close()
    context.fillText(name, x - NAME_GAP, y + size.height / 2)
  }
  return { picture: await canvas.convertToBlob({ type: 'image/jpeg', quality: QUALITY }), width, height }
}
