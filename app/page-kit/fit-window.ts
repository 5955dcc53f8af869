import { tell } from './channels'

/** Keeps a floating window as large as `panel`, which is as large as what it shows. */
export function fitWindow(panel: HTMLElement): void {
  new ResizeObserver(() => {
    const { width, height } = panel.getBoundingClientRect()
    // Without any size the panel is hidden, and so is its window soon.
    if (width && height) tell('resize-window', { width: Math.ceil(width), height: Math.ceil(height) })
  }).observe(panel, { box: 'border-box' })
}
