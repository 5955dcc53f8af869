import { refuse } from '../desktop/shared/outcome'
import type { PictureSize, PictureWish } from '../desktop/shared/pictures'

/** What pictures are drawn on. Browsers encode it beside the page, which goes on meanwhile. */
export function surface({ width, height }: PictureSize, options?: CanvasRenderingContext2DSettings) {
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d', options) as OffscreenCanvasRenderingContext2D | null
  if (!context) refuse('无法处理画面')
  return { canvas, context }
}

/** Draws a picture of any kind anew in the kind and size that is wanted. Rejects when the file is no picture. */
export async function redraw(
  file: Blob,
  { type, quality, maxWidth = Infinity, maxHeight = Infinity, maxPixels = Infinity }: PictureWish,
): Promise<{ picture: Blob } & PictureSize> {
  const bitmap = await createImageBitmap(file)
  const fewer = Math.sqrt(maxPixels / (bitmap.width * bitmap.height))
  const scale = Math.min(1, maxWidth / bitmap.width, maxHeight / bitmap.height, fewer)
  const width = Math.max(1, Math.round(bitmap.width * scale))
  const height = Math.max(1, Math.round(bitmap.height * scale))
  const { canvas, context } = surface({ width, height })
  if (type === 'image/jpeg') {
    // JPEG knows nothing transparent: black words would end on black.
    context.fillStyle = 'white'
    context.fillRect(0, 0, width, height)
  }
  context.imageSmoothingQuality = 'high'
  context.drawImage(bitmap, 0, 0, width, height)
  bitmap.close()
  return { picture: await canvas.convertToBlob({ type, quality }), width, height }
}
