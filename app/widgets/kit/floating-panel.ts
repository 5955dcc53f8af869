import { messageScale } from '../../desktop/shared/screen-scale'
import { tell } from '../../page-kit/channels'
import { dragWindow } from './drag-window'

/**
 * Makes an element all that its floating window shows (`floating-panel.css`): the window is always as large as it, keeps
 * its share of any screen, and is moved by it.
 */
export function floatPanel(panel: HTMLElement): void {
  function fit() {
    const { style } = document.documentElement
    style.setProperty('--unit', `${messageScale(screen)}px`)
    // With a little of the desktop above and below.
    style.setProperty('--room', `${screen.availHeight - 32}px`)
    const box = panel.getBoundingClientRect()
    const [width, height] = [Math.ceil(box.width), Math.ceil(box.height)]
    if (Math.abs(width - innerWidth) > 1 || Math.abs(height - innerHeight) > 1) tell('resize-window', { width, height })
  }
  new ResizeObserver(fit).observe(panel, { box: 'border-box' })
  // The window may have come to another screen.
  window.addEventListener('resize', fit)
  dragWindow(panel)
}
