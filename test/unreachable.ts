import type { Frame } from 'playwright-core'

/** Names everything on a page that people cannot press, wherever they scroll: it lies outside the page, or below something else. */
export const findUnreachable = (page: Frame): Promise<string[]> => page.evaluate(lookForUnreachable)

/** Runs in the page. */
function lookForUnreachable(): string[] {
  const CONTROLS = 'button, a[href], select, textarea, input:not([type="hidden"]), summary, [role="button"], [role="tab"]'
  /** How far from its edges a control has to take a press, in pixels: round corners and lines are narrower. */
  const EDGE = 3

  /** Scrolls only what a finger can scroll. */
  function scrollTo(control: Element) {
    for (let part = control.parentElement; part; part = part.parentElement) {
      const { overflowX, overflowY } = getComputedStyle(part)
      const own = control.getBoundingClientRect()
      const view = part === document.documentElement ? new DOMRect(0, 0) : part.getBoundingClientRect()
      if (/auto|scroll/.test(overflowY)) part.scrollTop += own.top + own.height / 2 - view.top - part.clientHeight / 2
      if (/auto|scroll/.test(overflowX)) part.scrollLeft += own.left + own.width / 2 - view.left - part.clientWidth / 2
    }
  }

  function isPressedAt(control: Element, x: number, y: number): boolean {
    const hit = document.elementFromPoint(x, y)
    if (!hit || control.contains(hit)) return !!hit
    // A card that can be pressed may have a small button of its own at its end.
    const button = hit.closest('button')?.getBoundingClientRect()
    const { left, top, bottom } = control.getBoundingClientRect()
    return !!button && button.left > left + button.width && button.top >= top - 1 && button.bottom <= bottom + 1
  }

  /** Whether all four edges are seen. */
  function isWhole(control: Element): boolean {
    const { left, right, top, bottom } = control.getBoundingClientRect()
    const [x, y] = [(left + right) / 2, (top + bottom) / 2]
    return (
      isPressedAt(control, left + EDGE, y) &&
      isPressedAt(control, right - EDGE, y) &&
      isPressedAt(control, x, top + EDGE) &&
      isPressedAt(control, x, bottom - EDGE)
    )
  }

  // What can be unfolded is looked at as well.
  for (const folded of document.querySelectorAll('details')) folded.open = true
  const found: string[] = []
  for (const control of (document.querySelector('dialog:modal') ?? document).querySelectorAll<HTMLElement>(CONTROLS)) {
    const target = control.closest('label') ?? control
    const { visibility, pointerEvents } = getComputedStyle(control)
    if (!target.getClientRects().length || visibility !== 'visible' || pointerEvents === 'none') continue
    if (isWhole(target)) continue
    scrollTo(target)
    if (!isWhole(target))
      found.push(control.ariaLabel || control.textContent.trim().replace(/\s+/g, ' ') || control.id || control.outerHTML)
  }
  return found
}
