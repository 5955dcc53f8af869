import { html, nothing } from 'lit-html'
import { addTab, change, choices, clock, school } from './kit'
import type { DeskClass } from './state'

const TYPED = '原样录入的题目'
/** The questions that contain what teachers' editors make of a text: markup, signs, formulas and long words. */
const TYPED_NUMBERS = [6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17]
const SETS = {
  fractions: '分数练习（3）',
  statistics: '统计与面积（3）',
  all: '全部（6）',
  typed: `${TYPED}（${TYPED_NUMBERS.length}）`,
  pictures: '看图（5）',
}
const NUMBERS: Record<keyof typeof SETS, number[]> = {
  fractions: [0, 1, 2],
  statistics: [3, 4, 5],
  all: [0, 1, 2, 3, 4, 5],
  typed: TYPED_NUMBERS,
  pictures: [18, 19, 20, 21, 22],
}
const PLACES = { question_window: '全屏', question_wallpaper: '动态壁纸' }
const DURATIONS = { 0: '不限时', 60: '1 分钟', 600: '10 分钟' }
const COUNTS = { 1: '单题', 2: '双题', 3: '三题' }

let set: keyof typeof SETS = 'fractions'
let place: keyof typeof PLACES = 'question_window'
let seconds: keyof typeof DURATIONS = 0
let count: keyof typeof COUNTS = 1

addTab({
  group: '课堂',
  title: '课堂题目',
  view: ({ id, questions }) => {
    const send = () => {
      const details = { displayMode: place, displayDurationSeconds: Number(seconds), displayQuestionCount: Number(count) }
      return school.questions.send(SETS[set].replace(/（.*/, ''), NUMBERS[set], details, id)
    }
    const field = (label: string, content: unknown) =>
      html`<div class="field"><span>${label}</span><div class="tabs">${content}</div></div>`
    return html`
      <div class="options">
        ${field(
          '题目',
          choices(SETS, set, (chosen) => {
            set = chosen
          }),
        )}
        ${field(
          '显示在',
          choices(PLACES, place, (chosen) => {
            place = chosen
          }),
        )}
        ${field(
          '时间',
          choices(DURATIONS, seconds, (chosen) => {
            seconds = chosen
          }),
        )}
        ${field(
          '同屏',
          choices(COUNTS, count, (chosen) => {
            count = chosen
          }),
        )}
      </div>
      <div class="row">
        <button class="button" @click=${change(() => void send())}>发送题目</button>
        <button class="button soft" @click=${() => school.questions.end(id)}>结束</button>
        <button class="button soft" @click=${() => school.questions.sendPaper(set === 'typed' ? TYPED : undefined, {}, id, set === 'typed' ? 'typed' : 'lesson')}>发送整卷（再发就是新版）</button>
      </div>
      ${questions ? html`<p role="status">${whatBecame(questions)}</p>` : nothing}
      <p class="faint">每日一练不用发送：在教室的主窗口里打开“课堂应用 › 每日一练”。${TYPED}是那里的一个知识点。</p>
    `
  },
})

function whatBecame({ at, title, hasArrived, isOver }: NonNullable<DeskClass['questions']>): string {
  if (!hasArrived) return `教室没有连接，“${title}”没有送到。请等它连接后再发一次。`
  return `“${title}”${clock(at)} 已送到教室${isOver ? '，现已结束。' : '。'}`
}
