import { html, nothing, render } from 'lit-html'
import type { FromTools } from '../../dashboard/shared/tool-messages'
import { element } from '../../page-kit/element'
import type { QuizShellStatistics } from '../shared/channels'

interface StripNeeds {
  hear: <Name extends keyof FromTools>(name: Name, hear: (...said: Parameters<FromTools[Name]>) => void) => void
}

/**
 * Shows in the main window's header how the class answers, so that the tool's whole frame belongs to the question; and gives
 * the question the whole window when the console asks for it.
 */
export function startQuizStrip({ hear }: StripNeeds) {
  const strip = element('wq-shell-summary')
  const { classList } = document.body
  let isShown = false

  function draw({ total, expected, unanswered, unit, correct, distribution }: QuizShellStatistics): void {
    render(
      html`
        <p><b id="wq-shell-answered">${total}</b><span id="wq-shell-expected"> / ${expected} ${unit}</span></p>
        <span id="wq-shell-unanswered">未答 ${unanswered} ${unit}</span>
        <span id="wq-shell-correct" ?hidden=${!correct}>${correct}</span>
        <ul id="wq-shell-options" aria-label="选项分布">
          ${distribution.map(
            ({ label, count, percent, correct }) => html`
              <li class=${correct ? 'correct' : nothing} title="${label} · ${count} ${unit} · ${percent}%">${label} <b>${count}</b></li>`,
          )}
        </ul>`,
      strip,
    )
    strip.hidden = false
  }

  hear('wireless-quiz-stats', (stats) => {
    if (isShown) draw(stats)
  })
  hear('wireless-quiz-source-state', ({ controlsHidden }) => classList.toggle('wq-shell-controls-hidden', isShown && controlsHidden))
  hear('wireless-quiz-show-statistics', () => {
    if (isShown) strip.focus()
  })

  return {
    /** Call when the main window turns to the console, or away from it. */
    show(isQuiz: boolean): void {
      isShown = isQuiz
      classList.toggle('wq-shell-active', isQuiz)
      if (isQuiz) return
      strip.hidden = true
      classList.remove('wq-shell-controls-hidden')
    },
  }
}
