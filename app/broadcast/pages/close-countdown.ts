import { html, render } from 'lit-html'
import { emptyBar } from '../../page-kit/empty-bar'
import { closingText } from '../shared/display-text'

/** The badge that tells when the window closes, or makes room for the messages behind it, and closes it at once. */
export function createCloseCountdown({
  place,
  hint = '关闭本条',
  close,
  onEnd = () => {},
}: {
  place: HTMLElement
  hint?: string
  close: () => void
  onEnd?: () => void
}) {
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
          <button title=${hint} @click=${close}>×</button>
          <i></i>
        </span>`,
        place,
      )
      if (left > 0) return
      clearInterval(timer)
      onEnd()
    }
  }
}
