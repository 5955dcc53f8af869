import { html } from 'lit-html'
import { addTab, change, choices, school } from './kit'

const MODES = { normal: '一起答', race: '抢答' }
const NUMBERS = [0, 1, 2, 3]

let mode: keyof typeof MODES = 'normal'

addTab({
  group: '课堂',
  title: '屏幕答题',
  view: ({ id, screenQuiz: { codes, session } }) => html`
    <div class="row">
      <div class="tabs">
        ${choices(MODES, mode, (chosen) => {
          mode = chosen
        })}
      </div>
      <button class="button" @click=${change(() => void school.screenQuiz.start(NUMBERS, { isRace: mode === 'race' }, id))}>开始答题</button>
      <button class="button soft" @click=${() => school.screenQuiz.offer(NUMBERS, id)}>发送题目，由本班开始</button>
      <button class="button soft" ?disabled=${!session} @click=${() => school.screenQuiz.end(id)}>结束</button>
    </div>
    <ul class="list">
      ${session?.answers.map(({ student, question, answer, isCorrect }) => html`<li>${student}：第 ${question} 题答 ${answer}，${isCorrect ? '正确' : '错误'}</li>`)}
    </ul>
    <h3>操作码</h3>
    <p class="faint">${codes.map(({ name, code }) => `${name} ${code}`).join('　')}</p>
  `,
})
