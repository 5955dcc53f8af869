import { assign, extend } from '../../../desktop/shared/assign'
import type { QuestionDisplayView, ShownQuestion } from '../../shared/question-display'
import { drawPane, type PaneOptions } from './question-pane'

type Shared = Pick<PaneOptions, 'pictures' | 'launch'>
type Sheet = HTMLElement & { of: string; fit: () => void }

/** How long the page waits after a turn before it draws ahead, so that it is free for whoever presses again. */
const AHEAD_AFTER_MS = 150

/** The questions that stand side by side, and behind them those that come next: drawn ahead, so that a turn only shows them. */
export function createSheets(place: HTMLElement, shared: Shared) {
  let shown: Sheet | undefined
  let ahead: Sheet | undefined
  let drawing = 0

  function draw(questions: ShownQuestion[], view: QuestionDisplayView): Sheet {
    const { canGrade, concurrentDeliveryCount, displayQuestionCount } = view
    const options = {
      ...shared,
      canGrade,
      isShared: concurrentDeliveryCount > 1,
      isAlone: displayQuestionCount === 1,
      hasHead: !isOnly(questions, view),
    }
    const panes = questions.map((question) => drawPane(question, options))
    const sheet = extend(assign(document.createElement('div'), { className: 'sheet' }), {
      of: keyOf(questions, view),
      fit() {
        for (const pane of panes) pane.fit()
      },
    })
    sheet.append(...(panes.length ? panes : [nothingYet()]))
    return sheet
  }

  function drawAhead(view: QuestionDisplayView): void {
    if (ahead?.of === keyOf(view.next, view) || !view.next.length) return
    ahead?.remove()
    ahead = draw(view.next, view)
    ahead.classList.add('ahead')
    ahead.inert = true
    place.append(ahead)
    ahead.fit()
  }

  return {
    show(questions: ShownQuestion[], view: QuestionDisplayView): void {
      clearTimeout(drawing)
      const wanted = keyOf(questions, view)
      if (ahead?.of === wanted) {
        shown?.remove()
        shown = ahead
        ahead = undefined
        shown.classList.remove('ahead')
        shown.inert = false
      } else if (shown?.of !== wanted) {
        const next = draw(questions, view)
        shown?.remove()
        shown = next
        place.append(shown)
        shown.fit()
      }
      drawing = window.setTimeout(drawAhead, AHEAD_AFTER_MS, view)
    },
    fit(): void {
      shown?.fit()
      ahead?.fit()
    },
    /** Has the same questions drawn anew. */
    forget(): void {
      shown?.remove()
      ahead?.remove()
      shown = ahead = undefined
    },
  }
}

/** Whether there is only this one question on view, which the window's own head and foot can speak of. */
export const isOnly = (questions: ShownQuestion[], { concurrentDeliveryCount }: QuestionDisplayView) =>
  questions.length === 1 && concurrentDeliveryCount <= 1

/** A text that differs whenever the questions would look different. */
const keyOf = (questions: ShownQuestion[], { canGrade, concurrentDeliveryCount, displayQuestionCount }: QuestionDisplayView) =>
  JSON.stringify([questions, canGrade, concurrentDeliveryCount > 1, displayQuestionCount])

function nothingYet(): HTMLElement {
  const empty = document.createElement('p')
  empty.className = 'empty'
  empty.textContent = '等待老师推送题目'
  return empty
}
