import { html, nothing } from 'lit-html'
import { ask, follow } from '../../page-kit/channels'
import { everySecond } from '../../page-kit/every-second'
import { type CountdownView, countdownView } from '../shared/countdown'
import type { ExamCountdownSettings } from '../shared/countdown-settings-model'

/** What a page draws. The text of `clock` changes by itself, and need not be drawn again. */
export type DrawnCountdown = Omit<CountdownView, 'clock'> & { clock: Text }

/** Shows the class's countdown, and follows at once when somebody changes it. */
export function showCountdown(draw: (shown: DrawnCountdown) => void): void {
  const clock = new Text()
  let settings: ExamCountdownSettings | undefined
  let drawn = ''

  function show() {
    if (!settings) return
    const { clock: left, ...shown } = countdownView(settings, Date.now())
    // Nothing else changes every second: the countdown runs all day long beside whatever the class works with.
    clock.data = left
    const next = JSON.stringify([settings.theme, shown])
    if (next === drawn) return
    drawn = next
    document.documentElement.dataset.theme = settings.theme
    draw({ ...shown, clock })
  }
  follow(ask('get-exam-countdown-settings'), 'exam-countdown-settings-updated', (next) => {
    settings = next
    show()
  })
  everySecond(show)
}

/** How much of the time is left, along the lower edge. */
export const progressBar = ({ progress }: DrawnCountdown) =>
  progress
    ? html`
      <div class="left" role="progressbar" aria-label="倒计时剩余进度" aria-valuemin="0" aria-valuemax="100" aria-valuenow=${progress.percent}>
        <i style="transform: scaleX(${progress.ratio}); background: ${progress.color}"></i>
      </div>`
    : nothing
