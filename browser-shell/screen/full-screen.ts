// An element's full screen is its window's: what stands above the window stays above it.

export const fullScreenStyle = `[data-full-screen] {
  position: fixed !important; inset: 0 !important; box-sizing: border-box !important; transform: none !important;
  width: 100% !important; height: 100% !important; max-width: none !important; max-height: none !important;
  margin: 0 !important; padding: 0 !important; border: 0 !important; object-fit: contain;
}`

/** Lifts an element over everything else of its page, or puts it back. */
export function fillPage(element: Element, on: boolean) {
  const { documentElement, body } = element.ownerDocument
  if (element === documentElement) return
  element.toggleAttribute('data-full-screen', on)
  if (element === body) return
  const raised = element as HTMLElement
  // The browser's top layer is the only place that no surrounding element clips.
  if (on) {
    raised.popover = 'manual'
    raised.showPopover()
  } else {
    raised.hidePopover()
    raised.popover = null
  }
}
