import { html } from 'lit-html'
import { addTab, change, choices, school } from './kit'

const MODES = { normal: '一起答', race: '抢答' }
const SETS = { lesson: '课堂题目', typed: '原样录入的题目' }
const NUMBERS: Record<keyof typeof SETS, number[]> = { lesson: [0, 1, 2, 3], typed: [6, 7, 8, 9, 10, 11] }

let mode: keyof typeof MODES = 'normal'
let set: keyof typeof SETS = 'lesson'

addTab({
  group: '课堂',
  title: '屏幕答题',
  view: ({ id, screenQuiz: { session } }) => html`
    <div class="row">
      <div class="tabs">
        ${choices(MODES, mode, (chosen) => {
          mode = chosen
        })}
      </div>
      <div class="tabs">
        ${choices(SETS, set, (chosen) => {
          set = chosen
        })}
      </div>
      <button class="button" @click=${change(() => void school.screenQuiz.start(NUMBERS[set], { isRace: mode === 'race' }, id))}>开始答题</button>
      <button class="button soft" @click=${() => school.screenQuiz.offer(NUMBERS[set], id)}>发送题目，由本班开始</button>
      <button class="button soft" ?disabled=${!session} @click=${() => school.screenQuiz.end(id)}>结束</button>
    </div>
    <ul class="list">
      ${session?.answers.map(({ student, question, answer, isCorrect }) => html`<li>${student}：第 ${question} 题答 ${answer}，${isCorrect ? '正确' : '错误'}</li>`)}
    </ul>
    <p class="faint">同学们用自己的操作码作答，都在“同学 › 操作码”里。</p>
  `,
})

addTab({
  group: '同学',
  title: '操作码',
  view: ({ screenQuiz: { codes } }) => html`
    <p class="faint">屏幕答题时输入自己的操作码。登记积分、考勤、作业和违纪时，示例学校接受任何操作码。</p>
    <ol class="codes">${codes.map(({ name, code }) => html`<li>${name}<b>${code}</b></li>`)}</ol>
  `,
})
