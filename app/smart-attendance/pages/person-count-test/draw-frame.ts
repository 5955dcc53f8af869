/*
 * Paints the people found in one picture, and the corrections made to it, onto a canvas that lies
 * over the picture. The canvas is sized anew at each call, which also wipes it, so a call without
 * a frame just leaves it empty. Boxes and missed points come in pixels of the picture and are
 * moved to the screen with the scale and margins of fitPicture. Boxes are drawn in the order of
 * the detections, so the last one lies on top, the same one that annotate picks for a press.
 */
import type { PictureSize } from '../../../desktop/shared/pictures'
import { type Annotations, type CountedFrame, fitPicture } from './annotations'

const COLOURS = {
  found: { line: '#22c55e', label: '#15803d' },
  /** For somebody who was found in a picture just before, but not in this one. */
  followed: { line: '#f59e0b', label: '#b45309' },
  wrong: { line: '#ef4444', label: '#b91c1c' },
  missed: '#f97316',
}

/** Draws who was found over a picture of the given size. */
export function drawFrame(canvas: HTMLCanvasElement, frame: CountedFrame | undefined, picture: PictureSize, marks: Annotations): void {
  const viewer = { width: canvas.clientWidth, height: canvas.clientHeight }
  canvas.width = Math.round(viewer.width * devicePixelRatio)
  canvas.height = Math.round(viewer.height * devicePixelRatio)
  const context = canvas.getContext('2d')
  if (!frame || !context) return
  // Setting the canvas width has reset the context, so the scale does not pile up over calls. From
  // here on all lengths are CSS pixels.
  context.scale(devicePixelRatio, devicePixelRatio)
  // As large as the page's own words, which grow with the screen.
  const unit = Number.parseFloat(getComputedStyle(canvas).fontSize) / 16
  context.font = `${14 * unit}px "Microsoft YaHei", Arial, sans-serif`
  const { scale, left, top } = fitPicture(viewer, picture)

  const label = (text: string, x: number, y: number, colour: string) => {
    context.fillStyle = colour
    context.fillRect(x, y, context.measureText(text).width + 10 * unit, 20 * unit)
    context.fillStyle = '#fff'
    context.fillText(text, x + 5 * unit, y + 15 * unit)
  }

  for (const [index, { bbox, className, score, trackId, missed = 0 }] of frame.detections.entries()) {
    if (!bbox) continue
    const isWrong = marks.falsePositiveIndexes.includes(index)
    const colour = isWrong ? COLOURS.wrong : missed ? COLOURS.followed : COLOURS.found
    const [x, y] = [left + bbox[0] * scale, top + bbox[1] * scale]
    const size = [Math.max(2, (bbox[2] - bbox[0]) * scale), Math.max(2, (bbox[3] - bbox[1]) * scale)] as const
    context.lineWidth = 3 * unit
    context.strokeStyle = colour.line
    // The two added hex digits are the opacity: 24 is 36 of 255, about 14%, so the person stays
    // visible under the box.
    context.fillStyle = `${colour.line}24`
    context.setLineDash(!isWrong && missed ? [8 * unit, 5 * unit] : [])
    context.fillRect(x, y, ...size)
    context.strokeRect(x, y, ...size)
    const who = `${isWrong ? '误检 ' : ''}${className === 'head' ? '头' : '人'}#${trackId ?? index + 1}${missed ? ' 跟踪' : ''}`
    // The label sits above its box, but never off the top edge: a box at y 10 gets its label at 0
    // instead of -12.
    label(`${who}  ${Math.round(score * 100)}%`, x, Math.max(0, y - 22 * unit), colour.label)
  }
  // The last box may have left dashes behind, which would break up the circles.
  context.setLineDash([])
  for (const [index, point] of marks.missedPoints.entries()) {
    const [x, y] = [left + point.x * scale, top + point.y * scale]
    context.strokeStyle = COLOURS.missed
    context.beginPath()
    context.arc(x, y, 10 * unit, 0, 2 * Math.PI)
    context.stroke()
    label(`漏 ${index + 1}`, x + 14 * unit, y - 10 * unit, COLOURS.missed)
  }
}
