import { messageScale } from '../../desktop/shared/screen-scale'
import { listen, tell } from '../../page-kit/channels'
import { dragWindow } from './drag-window'

/**
 * Fills a floating window with one element (`floating-panel.css`). The window is always as large as the element, which grows with the
 * screen, and people drag it by the element.
 */
export function floatPanel(panel: HTMLElement): void {
  let room = 0
  function fit() {
    const { style } = document.documentElement
    style.setProperty('--unit', `${messageScale(screen)}px`)
    // A little of the desktop stays free above and below.
    style.setProperty('--room', `${room || screen.availHeight - 32}px`)
    const box = panel.getBoundingClientRect()
    const [width, height] = [Math.ceil(box.width), Math.ceil(box.height)]
    if (Math.abs(width - innerWidth) > 1 || Math.abs(height - innerHeight) > 1) tell('resize-window', { width, height })
  }
  new ResizeObserver(fit).observe(panel, { box: 'border-box' })
  listen('floating-window-room', (height) => {
    room = height
    fit()
  })
  // The window may have come to another screen.
  window.addEventListener('resize', fit)
  dragWindow(panel)
}
