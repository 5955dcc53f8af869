/*
 * Draws three strips into a header that is already on the page: the question's number with its
 * tags, a notice, and the controls. Whether they are filled comes from `show`, and what they hold
 * from the states that `hear` delivers; both are kept, and a change of either draws all strips
 * again. Clicks change nothing here but go out through `tell`, and the strips follow once another
 * state is heard.
 */
import { html, nothing, render } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { FromTools } from '../../dashboard/shared/tool-messages'
import { assign } from '../../desktop/shared/assign'
import type { DailyShellAction, DailyToolbarState } from '../shared/channels'
import type { PracticeSource } from '../shared/daily-practice'

const SOURCES: Readonly<Record<PracticeSource, string>> = { public: '系统题库', school: '本校题库', mine: '个人题库' }
const MOST_TAGS = 3

/**
 * Shows the notices of the daily practice, the number of the question and the choice of its source in the main window's header, so
 * that the tool's whole frame is left for the question.
 */
export function startDailyPracticeHeader({
  hear,
  tell,
}: {
  hear: (name: 'daily-question-toolbar-state', hear: FromTools['daily-question-toolbar-state']) => void
  tell: (action: DailyShellAction) => void
}) {
  let isShown = false
  let state: DailyToolbarState | undefined
  const place = (className: string, beside: string, where: InsertPosition) => {
    const made = assign(document.createElement('div'), { className })
    document.querySelector(beside)?.insertAdjacentElement(where, made)
    return made
  }
  const question = place('daily-question', '.v3-workspace-header .heading', 'afterend')
  const status = place('daily-status one-line', '#v3-website', 'beforebegin')
  // Goes directly before the same element as `status`, and so lands behind it; the order of these
  // two calls is their order on the page.
  const actions = place('daily-actions no-drag', '#v3-website', 'beforebegin')
  question.ariaLive = 'polite'
  status.role = 'status'

  function draw(): void {
    document.body.classList.toggle('daily-shell-active', isShown)
    // The state outlives hiding, so that `show(true)` can draw the last one heard at once.
    const shown = isShown ? state : undefined
    status.textContent = status.title = shown?.notice ?? ''
    status.dataset.tone = shown?.tone ?? ''
    // Empty tags go before the cut, so they take no place among the three.
    render(
      shown?.questionNo
        ? html`<b>${shown.questionNo}</b>${shown.questionTags
            .filter(Boolean)
            .slice(0, MOST_TAGS)
            .map((tag) => html`<span class="pill">${tag}</span>`)}`
        : nothing,
      question,
    )
    render(shown ? drawActions(shown) : nothing, actions)
  }

  // `live` compares with what the page really shows: if somebody picks another source and the next
  // state still names the old one, the list turns back.
  const drawActions = ({ source, stage, canGrade }: DailyToolbarState) => html`
    <select class="input" aria-label="题目来源" ?disabled=${stage === 'result'}
      @change=${(event: Event) => tell({ action: 'source', value: (event.target as HTMLSelectElement).value as PracticeSource })}>
      ${Object.entries(SOURCES).map(([value, label]) => html`<option value=${value} .selected=${live(value === source)}>${label}</option>`)}
    </select>
    <button class="button soft" @click=${() => tell({ action: 'paper' })}>整卷课堂</button>
    ${canGrade ? html`<button class="button soft" @click=${() => tell({ action: 'grading' })}>批改本题</button>` : nothing}`

  hear('daily-question-toolbar-state', (next) => {
    state = next
    draw()
  })
  return {
    /** Call when the main window turns to the daily practice, or to something else. */
    show(isPractice: boolean): void {
      isShown = isPractice
      draw()
    },
  }
}
