// Sizes are found by drawing and measuring. A pixel's fraction must not cut a text off.

export { unit } from '../../../page-kit/box'

export const overflows = ({ scrollHeight, clientHeight, scrollWidth, clientWidth }: Element) =>
  scrollHeight > clientHeight + 1 || scrollWidth > clientWidth + 1

/** The largest number up to `most` for which something fits; at least 1. */
export function largestThatFits(most: number, fits: (count: number) => boolean): number {
  let [low, high] = [1, Math.max(1, most)]
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if (fits(middle)) low = middle
    else high = middle - 1
  }
  return low
}

export const isSeen = (element: HTMLElement) => element.offsetParent !== null

export function setText(element: HTMLElement, text: string): void {
  if (element.textContent !== text) element.textContent = text
}

export function setHeight(element: HTMLElement, height: number): void {
  const next = `${Math.round(height * 100) / 100}px`
  if (element.style.height !== next) element.style.height = next
}
