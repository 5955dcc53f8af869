import type { ClassroomMode } from '../../../desktop/shared/classroom-modes'
import { type ChartData, type CurvePoint, pointPlace, recentBars, wholeCurve } from '../../shared/classroom-charts'
import type { ClassroomSession } from '../../shared/classroom-session'

const COLOURS: Readonly<Record<ClassroomMode, string>> = { reading: '#08a96c', noon: '#db8c1d', study: '#35b5dc' }
// For a screen of 1920 × 1080. A bar needs so much room to be seen from the last row.
const BAR_WIDTH = 14
const WIDEST_BAR = 32
const LINE_WIDTH = 2.8
const TEXT_HEIGHT = 22

/** How much larger everything is drawn, or smaller. */
export const screenScale = () => Math.min(innerWidth / 1920, innerHeight / 1080)

/** A canvas in the pixels of its screen, cleared; undefined while it has no room. */
function prepare(canvas: HTMLCanvasElement) {
  const { clientWidth: width, clientHeight: height } = canvas
  const context = canvas.getContext('2d')
  if (!width || !height || !context) return undefined
  const scale = devicePixelRatio || 1
  const [across, down] = [Math.round(width * scale), Math.round(height * scale)]
  if (canvas.width !== across) canvas.width = across
  if (canvas.height !== down) canvas.height = down
  context.setTransform(scale, 0, 0, scale, 0, 0)
  context.clearRect(0, 0, width, height)
  context.strokeStyle = '#7d8e8733'
  context.lineWidth = 1
  for (const part of [0, 0.5, 1]) {
    const y = Math.min(height - 0.5, Math.round(part * height) + 0.5)
    context.beginPath()
    context.moveTo(0, y)
    context.lineTo(width, y)
    context.stroke()
  }
  return { context, width, height }
}

/** Says why a chart is empty. */
function say(context: CanvasRenderingContext2D, height: number): void {
  context.fillStyle = '#7d8e87'
  context.font = `${Math.min(TEXT_HEIGHT * screenScale(), height / 3)}px ${getComputedStyle(document.body).fontFamily}`
  context.textBaseline = 'middle'
  context.fillText('等待有效声音数据', 12, height * 0.75)
}

/** The last minutes, bar by bar: what the class hears of itself. Answers the labels of its time axis, none while it is empty. */
export function drawRecent(canvas: HTMLCanvasElement, session: ClassroomSession, now: number, minutes: number): string[] {
  const place = prepare(canvas)
  if (!place) return []
  const { context, width, height } = place
  const most = Math.max(12, Math.floor(width / (BAR_WIDTH * screenScale())))
  const { values, labels } = recentBars(session.samples, session.window, { now, minutes, most })
  const isSilent = values.every((value) => value === null)
  if (isSilent) say(context, height)
  const step = width / values.length
  const wide = Math.min(WIDEST_BAR * screenScale(), step * 0.8)
  const colours = context.createLinearGradient(0, height, 0, 0)
  colours.addColorStop(0, COLOURS[session.mode])
  colours.addColorStop(0.7, '#b8cf31')
  colours.addColorStop(1, '#e79728')
  context.fillStyle = colours
  context.beginPath()
  for (const [index, value] of values.entries()) {
    if (value === null) continue
    const tall = Math.max(5, (value / 100) * (height - 6))
    context.roundRect((index + 0.5) * step - wide / 2, height - tall, wide, tall, [3, 3, 0, 0])
  }
  context.fill()
  return isSilent ? [] : labels
}

/** Draws the curve of the whole session. Two hours of it have to be drawn within one frame, even on a slow PC. */
export function drawWhole(canvas: HTMLCanvasElement, session: ClassroomSession, now: number): string[] {
  const place = prepare(canvas)
  if (!place) return []
  const { context, width, height } = place
  const data = wholeCurve(session.samples, session.window, {
    now,
    points: Math.max(60, Math.round(width / (3 * screenScale()))),
    labels: 4,
  })
  if (!data.segments.length) say(context, height)
  paintSoundCurve(context, data, { width, height, colour: COLOURS[session.mode] })
  return data.segments.length ? data.labels : []
}

function paintSoundCurve(
  context: CanvasRenderingContext2D,
  data: ChartData & { segments: readonly CurvePoint[][] },
  { width, height, colour }: { width: number; height: number; colour: string },
): void {
  const area = context.createLinearGradient(0, 0, 0, height)
  area.addColorStop(0, `${colour}66`)
  area.addColorStop(1, `${colour}0a`)
  const [line, below] = [new Path2D(), new Path2D()]
  for (const run of data.segments) {
    const points = run.map((point) => pointPlace(point, data, width, height))
    const [first] = points
    const last = points[points.length - 1]
    if (!first || !last) continue
    line.moveTo(first.x, first.y)
    below.moveTo(first.x, height)
    below.lineTo(first.x, first.y)
    if (points.length === 1) line.lineTo(first.x + 0.1, first.y)
    for (const [index, { x, y }] of points.entries()) {
      const before = points[index - 1]
      if (!before) continue
      // The curve is level at every point, so that it never rises above what was heard.
      const middle = (before.x + x) / 2
      line.bezierCurveTo(middle, before.y, middle, y, x, y)
      below.bezierCurveTo(middle, before.y, middle, y, x, y)
    }
    below.lineTo(last.x, height)
  }
  context.fillStyle = area
  context.fill(below)
  context.strokeStyle = colour
  context.lineWidth = LINE_WIDTH * screenScale()
  context.lineCap = 'round'
  context.lineJoin = 'round'
  context.stroke(line)
}
