// An element's full screen is its window's: what stands above the window stays above it.

/** What lies around the element neither clips it nor lifts anything over it. */
export const fullScreenStyle = `[data-full-screen] {
  position: fixed !important; inset: 0 !important; box-sizing: border-box !important; transform: none !important;
  width: 100% !important; height: 100% !important; max-width: none !important; max-height: none !important;
  margin: 0 !important; padding: 0 !important; border: 0 !important; object-fit: contain; z-index: 2147483647 !important;
}
[data-around-full-screen] {
  transform: none !important; perspective: none !important; filter: none !important; backdrop-filter: none !important;
  clip-path: none !important; mask: none !important; contain: none !important; container-type: normal !important;
  will-change: auto !important; opacity: 1 !important; z-index: 2147483647 !important;
}`

/** Lifts an element over everything else of its page, or puts it back. */
export function fillPage(element: Element, on: boolean) {
  const { documentElement, body } = element.ownerDocument
  if (element === documentElement) return
  element.toggleAttribute('data-full-screen', on)
  if (element === body) return
  for (let around = element.parentElement; around; around = around.parentElement) {
    around.toggleAttribute('data-around-full-screen', on)
  }
}
