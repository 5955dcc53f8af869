/** A room on the page, in pixels of the smallest window: what it measures, divided by `--unit`. */
export type Box = { width: number; height: number }

/** Draws something that has to fill an element, now and whenever the element's size changes. Returns its own undo. */
export function fillBox(element: HTMLElement, draw: (box: Box) => void): () => void {
  const observer = new ResizeObserver(() => draw(boxOf(element)))
  observer.observe(element)
  return () => observer.disconnect()
}

/** The room inside an element's padding. */
export function boxOf(element: HTMLElement): Box {
  const { width, height } = pixelsIn(element)
  return { width: width / unit(), height: height / unit() }
}

/** The same room in the page's own pixels. */
export function pixelsIn(element: HTMLElement): Box {
  const { paddingLeft, paddingRight, paddingTop, paddingBottom } = getComputedStyle(element)
  const padding = (...sides: string[]) => sides.reduce((sum, side) => sum + Number.parseFloat(side), 0)
  return {
    width: element.clientWidth - padding(paddingLeft, paddingRight),
    height: element.clientHeight - padding(paddingTop, paddingBottom),
  }
}

/** How many pixels `--unit` is on this page. */
export const unit = () => Number.parseFloat(getComputedStyle(document.body).fontSize) / BODY_TYPE

/** `--text` of tokens.css, which every page's body has. */
const BODY_TYPE = 14
