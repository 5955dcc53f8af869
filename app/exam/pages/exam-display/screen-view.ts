import { html, nothing, type TemplateResult } from 'lit-html'
import { chinaClock } from '../../../desktop/shared/china-time'
import { details, type ExamSession, type ExamSessionSnapshot, timer } from '../../shared/exam-display-model'

const STATUS = { waiting: '等待开考', running: '考试进行中', ended: '考试结束' } as const
const TIMER = { waiting: '距离开考', running: '剩余时间', ended: '本场考试已结束' } as const
const MESSAGE = { waiting: '请做好准备，等待考试开始。', running: '请保持安静，独立作答。', ended: '' } as const
const WARNING = { '': '', fifteen: '距离收卷不足15分钟，请合理安排时间。', five: '距离收卷不足5分钟，请认真检查。' } as const

export interface ScreenView {
  exam: ExamSession
  state: ExamSessionSnapshot
  /** The time of day, as it is to stand there. */
  clock: string
  isPreview: boolean
  /** Takes the place of any other warning. */
  trouble?: string
  /** The camera's panel, which stands above the times. */
  camera?: TemplateResult | typeof nothing
}

/** Long words are written smaller, by their number of characters. */
const long = (words: string) => `--length: ${[...words].length || 1}`

/** What the class sees, on the whole screen and as its small picture beside the form: all sizes follow the room it has. */
export const screenView = ({ exam, state, clock, isPreview, trouble, camera = nothing }: ScreenView) => {
  const { status, warning } = state
  const strip = details(exam)
  const fact = (label: string, value: string) => html`<div><dt>${label}</dt><dd>${value}</dd></div>`
  return html`
    <div class="exam-screen" data-theme=${exam.theme} data-status=${status} data-warning=${warning}>
      <header>
        <b>Tavrel</b>
        <span class="status">${isPreview ? '大屏预览' : STATUS[status]}</span>
        ${exam.showClock ? html`<div class="clock"><span>当前时间</span><time>${clock}</time></div>` : nothing}
      </header>
      <main>
        <div class="about">
          <p style=${long(exam.name + exam.room)}><span>${exam.name}</span><span>${exam.room || '本机考试'}</span></p>
          <h1 style=${long(exam.subject)}>${exam.subject}</h1>
        </div>
        <div class="left">
          <span>${TIMER[status]}</span>
          ${
            status === 'ended'
              ? html`<strong role="timer">考试结束，<br>请停止作答</strong>`
              : html`<time role="timer" style=${long(timer(state.remaining))}>${timer(state.remaining)}</time>`
          }
          <p class="warning" role="status">${trouble || WARNING[warning]}</p>
        </div>
        <aside>
          ${camera}
          <dl>
            ${fact('开始时间', chinaClock(exam.startAt))}${fact('结束时间', chinaClock(exam.endAt))}${fact('考试时长', `${exam.duration} 分钟`)}
          </dl>
        </aside>
      </main>
      <footer>
        ${strip.length ? html`<dl class="details">${strip.map(({ label, value }) => fact(`${label}：`, value))}</dl>` : nothing}
        ${
          exam.showProgress
            ? html`<div class="track">
                <div class="bar"><i style="width: ${state.progress * 100}%"></i></div>
                <span>${chinaClock(exam.startAt)}　考试开始</span><span>${chinaClock(exam.endAt)}　考试结束</span>
              </div>`
            : nothing
        }
        ${MESSAGE[status] ? html`<p class="message">${MESSAGE[status]}</p>` : nothing}
      </footer>
    </div>`
}
