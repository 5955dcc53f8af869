import { html } from 'lit-html'
import { icon } from '../../../page-kit/icons'

/** The parts of the board. */
export type BoardPart = 'camera' | 'analysis' | 'ranking' | 'content'

/** Lets one part of the board fill it: whatever the class is to look at now. */
export function createBoardParts(board: HTMLElement, changed: () => void) {
  let enlarged: BoardPart | undefined

  function choose(part: BoardPart | undefined): void {
    if (part === enlarged) return
    enlarged = part
    board.dataset.enlarged = part ?? ''
    changed()
  }

  return {
    enlarged: () => enlarged,
    restore: () => choose(undefined),
    button(part: BoardPart, name: string) {
      const isEnlarged = part === enlarged
      const label = `${isEnlarged ? '还原' : '放大'}${name}`
      return html`<button class="window-button enlarge" title=${label} aria-label=${label} aria-pressed=${isEnlarged}
        @click=${() => choose(isEnlarged ? undefined : part)}>${icon(isEnlarged ? 'leave-fullscreen' : 'fullscreen')}</button>`
    },
  }
}

export type BoardParts = ReturnType<typeof createBoardParts>
