/** One piece that flies through the picture. Places are parts of its width and height, sizes pixels of a Full HD screen. */
interface Particle {
  shape: Shape
  color: string
  size: number
  from: Place
  to: Place
  /** How far it turns on its way, in radians. */
  turn: number
  /** The piece bursts out and fades, instead of falling evenly. */
  bursts: boolean
  durationMs: number
  delayMs: number
}

type Place = { x: number; y: number }

const COLORS = ['#ff595e', '#ffca3a', '#8ac926', '#1982c4', '#6a4c93', '#ff8fab', '#2ec4b6', '#ffffff']
const SNOW = '#d9f2e6'

/** The shapes as paths around the point 0, 0, one pixel wide or a little more. */
const SHAPES = {
  plain: 'M-.5-.7h1v1.4h-1z',
  circle: 'M-.5 0a.5.5 0 1 0 1 0a.5.5 0 1 0-1 0z',
  ribbon: 'M-.25-1.2h.5v2.4h-.5z',
  diamond: 'M0-.8 .6 0 0 .8-.6 0z',
  star: 'M0-.85 .2-.26 .81-.26 .32 .1 .5 .69 0 .34-.5 .69-.32 .1-.81-.26-.2-.26z',
}
type Shape = keyof typeof SHAPES

/** Where something bursts, in per cent of width and height, and into how many pieces. */
const BURSTS = [
  [26, 28, 28],
  [72, 25, 32],
  [50, 38, 26],
  [34, 42, 22],
  [66, 43, 22],
] as const

/** What moves is not looked at closely, and a PC without a graphics card has to paint every pixel by itself. */
const MOST_PIXELS_ACROSS = 1280

/** Frames come every 17 ms, on some screens every 20. */
const LATE_MS = 24
/** From this lateness on the PC gets fewer pieces to draw. It is reached when more than a third of the frames come late. */
const MOST_LATENESS = 12

const between = (low: number, high: number) => low + Math.random() * (high - low)
const around = (most: number) => between(-most, most)
const degrees = (count: number) => (count * Math.PI) / 180
const colorOf = (number: number) => COLORS[number % COLORS.length] ?? SNOW
const anyShape = () => (Object.keys(SHAPES) as Shape[])[Math.floor(between(0, 5))] ?? 'plain'
const times = <Made>(count: number, create: (index: number) => Made) => [...Array(count)].map((_, index) => create(index))

function falling(drift: number): Pick<Particle, 'from' | 'to' | 'bursts'> {
  const x = between(0, 1)
  return { from: { x, y: -0.05 }, to: { x: x + around(drift), y: 1.05 }, bursts: false }
}

function bursting(from: Place, angle: number, distance: number): Pick<Particle, 'from' | 'to' | 'bursts'> {
  const to = { x: from.x + (Math.cos(angle) * distance) / 1920, y: from.y + (Math.sin(angle) * distance) / 1080 }
  return { from, to, bursts: true }
}

const rain = () =>
  times(210, (index) => ({
    ...falling(0.29),
    shape: anyShape(),
    color: colorOf(index),
    size: 17,
    turn: degrees(around(540)),
    durationMs: between(4800, 10_000),
    delayMs: between(0, 2600),
  }))

const bursts = () =>
  BURSTS.flatMap(([x, y, pieces], burst) =>
    times(pieces, (index) => ({
      ...bursting({ x: x / 100 + around(0.04), y: y / 100 + around(0.04) }, (2 * Math.PI * index) / pieces, between(110, 280)),
      shape: anyShape(),
      color: colorOf(index + 2 * burst),
      size: 17,
      turn: degrees(between(0, 720)),
      durationMs: between(1400, 2700),
      delayMs: burst * 520 + between(0, 380),
    })),
  )

const ripple = () =>
  times(72, (index) => ({
    ...bursting({ x: 0.5, y: 0.4 }, (2 * Math.PI * index) / 72, between(130, 360)),
    shape: 'circle' as const,
    color: SNOW,
    size: 14,
    turn: 0,
    durationMs: between(2300, 4200),
    delayMs: between(0, 900),
  }))

const snow = () =>
  times(150, () => ({
    ...falling(0.17),
    shape: 'circle' as const,
    color: SNOW,
    size: between(7, 20),
    turn: 0,
    durationMs: between(5600, 10_800),
    delayMs: between(0, 3200),
  }))

let frame = 0

/**
 * Confetti for praise, and a quiet snow for points that were taken; whatever flew before is gone. On one canvas: hundreds of
 * moving elements would be hundreds of layers, which a PC without a graphics card cannot lay above each other in time.
 */
export function playEffects(canvas: HTMLCanvasElement, points: number): void {
  const context = canvas.getContext('2d')
  if (!context) return
  let particles: Particle[] = points < 0 ? [...ripple(), ...snow()] : [...rain(), ...bursts()]
  const end = Math.max(...particles.map(({ durationMs, delayMs }) => durationMs + delayMs))
  const shapes = Object.fromEntries(Object.entries(SHAPES).map(([name, path]) => [name, new Path2D(path)])) as Record<Shape, Path2D>
  let pixel = 1
  setWidth(Math.min(innerWidth * devicePixelRatio, MOST_PIXELS_ACROSS))
  cancelAnimationFrame(frame)
  const begin = performance.now()
  let last = begin
  let lateness = 0
  let isReduced = false
  let isOdd = false
  frame = requestAnimationFrame(draw)

  function setWidth(width: number) {
    canvas.width = width
    canvas.height = (width * innerHeight) / innerWidth
    pixel = Math.min(canvas.width / 1920, canvas.height / 1080)
  }

  /**
   * A slow PC gets fewer pieces, less sharp ones, and every other frame: thirty even ones a second look smoother than forty
   * uneven ones.
   */
  function keepPace(now: number) {
    lateness = Math.max(0, lateness + (now - last > LATE_MS ? 2 : -1))
    last = now
    if (isReduced || lateness < MOST_LATENESS) return
    isReduced = true
    particles = particles.filter(() => Math.random() < 0.5)
    setWidth(canvas.width / 2)
  }

  function draw(now: number) {
    if (!context) return
    frame = requestAnimationFrame(draw)
    keepPace(now)
    isOdd = !isOdd
    if (isReduced && isOdd) return
    context.resetTransform()
    context.clearRect(0, 0, canvas.width, canvas.height)
    if (now - begin > end) return cancelAnimationFrame(frame)
    for (const { shape, color, size, from, to, turn, bursts, durationMs, delayMs } of particles) {
      const passed = (now - begin - delayMs) / durationMs
      if (passed <= 0 || passed >= 1) continue
      const way = bursts ? 1 - (1 - passed) ** 3 : passed
      const cos = Math.cos(turn * way) * size * pixel
      const sin = Math.sin(turn * way) * size * pixel
      context.setTransform(
        cos,
        sin,
        -sin,
        cos,
        (from.x + (to.x - from.x) * way) * canvas.width,
        (from.y + (to.y - from.y) * way) * canvas.height,
      )
      context.globalAlpha = bursts ? Math.min(1, 2.5 * (1 - passed)) : 1
      context.fillStyle = color
      context.fill(shapes[shape])
    }
  }
}
