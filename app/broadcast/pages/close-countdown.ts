import { html, render } from 'lit-html'
import { emptyBar } from '../../page-kit/empty-bar'
import { closingText } from '../shared/display-text'

/** The badge that tells when the main process closes the window, or makes room for the messages behind it. With `close` it has the button for that, too. */
export function createCloseCountdown({ place, close }: { place: HTMLElement; close?: () => void }) {
  let timer = 0

  return function start(milliseconds: number, waiting = 0) {
    const end = performance.now() + milliseconds
    clearInterval(timer)
    timer = window.setInterval(draw, 250)
    draw()
    emptyBar(place.querySelector('i'), milliseconds)

    function draw() {
      const left = end - performance.now()
      render(
        html`<span class="close-countdown">
          <time>${closingText(left, waiting)}</time>
          ${waiting ? html`<span class="waiting">还有 ${waiting} 条</span>` : null}
          ${close ? html`<button title="关闭本条" @click=${close}>×</button>` : null}
          <i></i>
        </span>`,
        place,
      )
      if (left <= 0) clearInterval(timer)
    }
  }
}
