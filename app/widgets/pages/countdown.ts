import { html, nothing } from 'lit-html'
import { ask, follow } from '../../page-kit/channels'
import { type CountdownView, countdownView } from '../shared/countdown'
import type { ExamCountdownSettings } from '../shared/countdown-settings-model'

/** Draws the class's countdown at every full second, and at once when somebody changes it. */
export function showCountdown(draw: (shown: CountdownView) => void): void {
  let settings: ExamCountdownSettings | undefined

  function show() {
    if (!settings) return
    document.documentElement.dataset.theme = settings.theme
    draw(countdownView(settings, Date.now()))
  }
  function tick() {
    setTimeout(tick, 1000 - (Date.now() % 1000))
    show()
  }
  follow(ask('get-exam-countdown-settings'), 'exam-countdown-settings-updated', (next) => {
    settings = next
    show()
  })
  tick()
}

/** How much of the time is left, along the lower edge. */
export const progressBar = ({ progress }: CountdownView) =>
  progress
    ? html`
      <div class="left" role="progressbar" aria-label="倒计时剩余进度" aria-valuemin="0" aria-valuemax="100" aria-valuenow=${progress.percent}>
        <i style="transform: scaleX(${progress.ratio.toFixed(3)}); background: ${progress.color}"></i>
      </div>`
    : nothing
