/** How a picture lies: turned by degrees, enlarged in percent, moved in pixels. */
export type View = { rotation: number; zoom: number; x: number; y: number }

export const WHOLE: View = { rotation: 0, zoom: 100, x: 0, y: 0 }

export const turned = (view: View, degrees: 90 | -90): View => ({ ...view, rotation: (view.rotation + degrees) % 360 })

/** Unchanged when the step would pass 10 or 500 percent. */
export function zoomed(view: View, step: 10 | -10): View {
  const zoom = view.zoom + step
  return zoom < 10 || zoom > 500 ? view : { ...view, zoom }
}
