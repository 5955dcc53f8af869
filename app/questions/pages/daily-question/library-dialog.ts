import { html, nothing, render } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import type { Outcome } from '../../../desktop/shared/outcome'
import { questionPreview } from '../../kit/question-preview'
import type { BankPage, QuizBankQuestion } from '../../shared/question-library'

const MOST = 20

export interface LibraryDialogNeeds {
  dialog: HTMLDialogElement
  list: (cursor: string) => Promise<Outcome<{ page: BankPage }>>
  /** Called when other questions are chosen. */
  changed: () => void
  /** Called when the teacher has finished choosing. */
  done: () => void
}

/** Lets a teacher choose questions of a library, over all its pages. */
export function createLibraryDialog({ dialog, list, changed, done }: LibraryDialogNeeds) {
  const chosen = new Map<string, QuizBankQuestion>()
  let title = ''
  let page: BankPage | undefined
  let paper = ''
  let status = ''
  let isBusy = false
  /** Rises whenever the answer that is still on its way is no longer wanted. */
  let revision = 0

  const paperOf = ({ id }: QuizBankQuestion) => id.split(':')[4] ?? ''
  const shown = () => page?.questions.filter((question) => !paper || paperOf(question) === paper) ?? []

  async function load(cursor: string): Promise<void> {
    if (isBusy) return
    isBusy = true
    status = '正在读取题目…'
    draw()
    const before = ++revision
    const outcome = await list(cursor)
    if (before !== revision) return
    isBusy = false
    page = outcome.success ? outcome.page : undefined
    paper = ''
    if (!outcome.success) status = outcome.message
    else if (outcome.page.questions.length) status = `本页${outcome.page.questions.length}道单选题，可跨页选择，最多20题。`
    else if (outcome.page.pagination.nextCursor) status = '本批没有匹配题目，可继续下一页。'
    else status = '当前范围没有题目，请确认老师已上传或试卷已共享。'
    draw()
  }

  function check(question: QuizBankQuestion, isOn: boolean): void {
    if (!isOn) chosen.delete(question.id)
    else if (chosen.size < MOST) chosen.set(question.id, question)
    else status = '每次最多选择20题。'
    draw()
    changed()
  }

  function checkAll(): void {
    for (const question of shown()) if (chosen.size < MOST) chosen.set(question.id, question)
    draw()
    changed()
  }

  function draw(): void {
    const papers = new Map(page?.questions.map((question) => [paperOf(question), question.title]))
    const next = page?.pagination.nextCursor
    render(
      html`
        <h2 id="choose-title">${title}</h2>
        <div class="bar">
          <select class="input grow" aria-label="试卷" @change=${(event: Event) => {
            paper = (event.target as HTMLSelectElement).value
            draw()
          }}>
            <option value="">本页全部题目</option>
            ${[...papers].map(([id, name]) => html`<option value=${id} .selected=${live(id === paper)}>${name === '教师题目' ? `上传试卷 ${id}` : name}</option>`)}
          </select>
          <button class="button soft" ?disabled=${!shown().length} @click=${checkAll}>选中本页可用题目</button>
          <button class="button soft" ?disabled=${isBusy || !next} @click=${() => next && load(next)}>下一页题目</button>
        </div>
        <p role="status">${status}</p>
        <div class="list scroll">
          ${shown().map(
            (question) => html`
              <label class="check">
                <input type="checkbox" .checked=${live(chosen.has(question.id))} @change=${(event: Event) => check(question, (event.target as HTMLInputElement).checked)}>
                <span><small>${[question.sourceName, question.subject, question.grade, question.title].filter(Boolean).join(' · ')}</small><span ${questionPreview(question.questionText || '图文题目')}></span></span>
              </label>`,
          )}
        </div>
        <div class="buttons">
          <span class="grow">已选${chosen.size}题 / 最多20题</span>
          <button class="button quiet" @click=${() => dialog.close()}>关闭</button>
          <button class="button" ?disabled=${!chosen.size} @click=${() => {
            dialog.close()
            done()
          }}>使用所选题目</button>
        </div>
        ${nothing}`,
      dialog,
    )
  }

  document.addEventListener('desktop-question-math-ready', () => dialog.open && draw())

  return {
    ids: () => [...chosen.keys()],
    open(name: string): void {
      title = name
      page = undefined
      if (!dialog.open) dialog.showModal()
      void load('0')
    },
    /** Clears the list for another library, or another range of it. */
    clear(): void {
      revision++
      isBusy = false
      chosen.clear()
      page = undefined
      dialog.close()
    },
  }
}
