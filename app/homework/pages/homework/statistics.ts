import { html, render } from 'lit-html'
import type { Pupil } from '../../../class-data/kit/student-picker'
import type { HomeworkContext } from '../../shared/missing-homework'
import { createBoard } from './board'
import { createHistory } from './history'

const VIEWS = { board: '当科统计', history: '本地历史查询' } as const
type View = keyof typeof VIEWS

/** Who owes homework: of one day and subject, or all that this PC remembers. */
export function createStatistics(
  pane: HTMLElement,
  options: { pupils: () => readonly Pupil[]; register: (context: HomeworkContext, pupils: readonly Pupil[]) => void },
) {
  let isShown = false
  let view: View = 'board'
  render(html`<div></div><div></div>`, pane)
  const [boardPart, historyPart] = [...pane.children] as [HTMLElement, HTMLElement]
  const tabs = () =>
    html`<div class="tabs" role="group" aria-label="统计方式">${(Object.keys(VIEWS) as View[]).map(
      (each) => html`<button type="button" aria-pressed=${each === view} @click=${() => choose(each)}>${VIEWS[each]}</button>`,
    )}</div>`
  const board = createBoard(boardPart, { ...options, tabs })
  const history = createHistory(historyPart, {
    tabs,
    pupils: options.pupils,
    open(context) {
      board.choose(context)
      choose('board')
    },
  })

  function choose(next: View) {
    view = next
    load()
  }

  function load() {
    boardPart.hidden = view !== 'board'
    historyPart.hidden = view !== 'history'
    if (!isShown) return
    if (view === 'board') void board.load()
    else void history.load()
  }

  return {
    /** Opened for the first time, the board begins with the day and the subject of the form. */
    show(on: boolean, { date, subject }: HomeworkContext) {
      isShown = on
      if (on) board.begin({ date, subject })
      load()
    },
    choose(context: HomeworkContext) {
      board.choose(context)
      choose('board')
    },
    /** Moves the board from the day `before` to today. If it shows another day, somebody has chosen that, and it stays. */
    beginNewDay(before: string, today: string) {
      if (board.beginNewDay(before, today)) load()
    },
    /** Call when somebody else has registered homework. */
    renew() {
      if (isShown && view === 'board') void board.renew()
    },
    /** Call when the class list has changed. */
    draw() {
      if (isShown) board.draw()
    },
    of(classId: string) {
      board.of(classId)
      history.of(classId)
      view = 'board'
      load()
    },
  }
}
