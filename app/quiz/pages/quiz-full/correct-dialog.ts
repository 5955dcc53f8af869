import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { answerText } from '../../shared/question-spec'
import type { Dialogs } from './dialogs'
import type { QuizConsole } from './quiz-console'

/** Sets which answer is right, once the class has answered. */
export function createCorrectDialog({ dialogs, quiz }: { dialogs: Dialogs; quiz: QuizConsole }) {
  const { state, control, take, attempt } = quiz
  let answer = ''
  let expectedSessionId = ''

  const save = async () => {
    take(await control('correct', { answer, expectedSessionId }))
    dialog.close()
  }

  function entry() {
    const { mode = 'single', keys = [] } = state.snapshot?.current ?? {}
    const choose = ({ target }: Event) => {
      answer = (target as HTMLInputElement).value
    }
    if (mode === 'multiple' || mode === 'number')
      return html`<input id="correct-free" class="input" maxlength="24" placeholder="例如 AC，或 -12.5" aria-label="正确答案"
        autocomplete="off" .value=${live(answer)} @input=${choose}>`
    return html`
      <div class="answers" role="radiogroup" aria-label="正确选项">
        ${[...keys, ''].map(
          (key) => html`
            <label><input type="radio" name="correct" value=${key} .checked=${live(key === answer)} @change=${choose}><span>${key ? answerText(key, mode) : '不设置'}</span></label>`,
        )}
      </div>`
  }

  const dialog = dialogs.add(
    'correct-dialog',
    '设置本题答案',
    () => html`
      <form @submit=${(event: Event) => {
        event.preventDefault()
        void attempt(save)
      }}>
        ${entry()}
        <div class="buttons"><button class="button">保存答案</button></div>
      </form>`,
  )

  return () => {
    const { id = '', correctAnswer = '' } = state.snapshot?.current ?? {}
    expectedSessionId = id
    answer = correctAnswer
    dialog.open()
  }
}
