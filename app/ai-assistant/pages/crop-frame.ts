import { assign } from '../../desktop/shared/assign'
/** A part of a picture: each number from 0 to 1, whatever size the picture is shown at. */
export interface Region {
  left: number
  top: number
  width: number
  height: number
}

interface CropFrame {
  /** Lies over the picture and has its size. */
  layer: HTMLElement
  /** The least width and height of a frame, in pixels of the page: whoever draws less has only touched the picture. */
  least: number
  /** Called while a frame is being drawn. */
  drawing?: (region: Region) => void
  /** Called when a frame has been drawn, or was taken away. */
  drawn: (region: Region | undefined) => void
}

/** Lets people draw a frame around what they mean, with the mouse, a finger or a whiteboard's pen. Everything else is dimmed. */
export function createCropFrame({ layer, least, drawing, drawn }: CropFrame) {
  const frame = document.createElement('div')
  frame.className = 'crop-region'
  frame.hidden = true
  layer.append(frame)
  let pointer: number | undefined
  let start = { x: 0, y: 0 }
  let region: Region = { left: 0, top: 0, width: 0, height: 0 }

  function at({ clientX, clientY }: PointerEvent) {
    const { left, top, width, height } = layer.getBoundingClientRect()
    const within = (value: number) => Math.min(1, Math.max(0, value))
    return { x: within((clientX - left) / width), y: within((clientY - top) / height) }
  }

  function draw(event: PointerEvent): void {
    const { x, y } = at(event)
    region = { left: Math.min(x, start.x), top: Math.min(y, start.y), width: Math.abs(x - start.x), height: Math.abs(y - start.y) }
    const percent = (part: number) => `${part * 100}%`
    assign(frame.style, {
      left: percent(region.left),
      top: percent(region.top),
      width: percent(region.width),
      height: percent(region.height),
    })
    frame.hidden = false
    drawing?.(region)
  }

  function reset(): void {
    pointer = undefined
    frame.hidden = true
    drawn(undefined)
  }

  layer.onpointerdown = (event) => {
    if (pointer !== undefined || (event.pointerType === 'mouse' && event.button !== 0)) return
    pointer = event.pointerId
    // The finger may be lifted outside of the picture.
    layer.setPointerCapture(pointer)
    start = at(event)
    draw(event)
  }
  layer.onpointermove = (event) => void (event.pointerId === pointer && draw(event))
  layer.onpointerup = (event) => {
    if (event.pointerId !== pointer) return
    draw(event)
    const { width, height } = layer.getBoundingClientRect()
    if (region.width * width <= least || region.height * height <= least) return reset()
    pointer = undefined
    drawn(region)
  }
  layer.onpointercancel = (event) => void (event.pointerId === pointer && reset())

  return { reset }
}

/** A region in pixels of the picture itself. */
export function inPixels({ left, top, width, height }: Region, picture: { width: number; height: number }) {
  // Dividing and multiplying may have made a whole number slightly smaller.
  const whole = (length: number) => Math.max(1, Math.floor(length + 0.001))
  return {
    x: Math.round(left * picture.width),
    y: Math.round(top * picture.height),
    width: whole(width * picture.width),
    height: whole(height * picture.height),
  }
}
