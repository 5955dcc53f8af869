import { between } from '../../../desktop/shared/read'

/** How a picture lies: turned by degrees, enlarged in percent, moved in pixels. */
export type View = { rotation: number; zoom: number; x: number; y: number }

export const WHOLE: View = { rotation: 0, zoom: 100, x: 0, y: 0 }

export const turned = (view: View, degrees: 90 | -90): View => ({ ...view, rotation: (view.rotation + degrees) % 360 })

type Size = readonly [width: number, height: number]

/** Keeps so much of a picture in sight, however often it is flung. */
const KEPT = 60

/** The nearest view that leaves part of the picture on the stage; `size` is that of the picture when it lies straight at 100 %. */
export function inSight(view: View, stage: Size, size: Size): View {
  const [width, height] = view.rotation % 180 ? [size[1], size[0]] : size
  const furthest = (room: number, length: number) => Math.max(0, (room + (length * view.zoom) / 100) / 2 - KEPT)
  const [across, down] = [furthest(stage[0], width), furthest(stage[1], height)]
  return { ...view, x: between(view.x, -across, across), y: between(view.y, -down, down) }
}

/** Unchanged when the step would pass 10 or 500 percent. */
export function zoomed(view: View, step: 10 | -10): View {
  const zoom = view.zoom + step
  return zoom < 10 || zoom > 500 ? view : { ...view, zoom }
}
