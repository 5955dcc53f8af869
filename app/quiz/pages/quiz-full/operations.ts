import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { icon } from '../../../page-kit/icons'
import { sourceCaption } from '../../../questions/shared/question-library'
import type { QuizLibrary } from '../../shared/channels'
import type { Figures } from '../../shared/distribution'
import { bankQuestionOf, imageOf, specOf } from '../../shared/question-slot'
import { questionSpec } from '../../shared/question-spec'
import type { AnswerMode, AnswerPolicy } from '../../shared/quiz'
import type { QuizLayout } from './layout'
import type { ConsoleState, QuizConsole } from './quiz-console'
import { answerList } from './statistics'

export const MODES: readonly (readonly [AnswerMode, string])[] = [
  ['single', '单选'],
  ['multiple', '多选'],
  ['boolean', '判断'],
  ['number', '数值'],
]
const KEYS: Readonly<Record<string, string>> = {
  ABCD: 'A—D',
  ABC: 'A—C',
  ABCDE: 'A—E',
  ABCDEF: 'A—F',
  ABCDEFG: 'A—G',
  ABCDEFGH: 'A—H',
  ABCDEFGHI: 'A—I',
  ABCDEFGHIJ: 'A—J（0选第10项）',
  AB: 'A / B',
  '0123456789': '0—9（评分）',
}
const DURATIONS = [
  ['0', '不限时'],
  ['30', '30秒'],
  ['60', '60秒'],
  ['120', '120秒'],
  ['300', '5分钟'],
] as const
const POLICIES = [
  ['first', '首次答案有效'],
  ['last', '结束前允许修改'],
] as const
const LAYOUTS = [
  ['single', '单题'],
  ['dual', '双题'],
  ['split', '题文分栏'],
] as const
const LIBRARIES = [
  ['public', '系统题库'],
  ['school', '学校题库'],
  ['mine', '教师题库'],
] as const
const MODE_HINTS: Partial<Record<AnswerMode, string>> = {
  multiple: '数字键选择或取消，OK提交',
  number: '数字连续输入，OK提交，*退格，#清空，↓正负，→小数点',
}

/** The library that a question of the bank comes from, by its id. */
const libraryOf = (id: string): QuizLibrary => (/^classroom:(school|mine)/.exec(id)?.[1] as QuizLibrary | undefined) ?? 'public'

export interface OperationsNeeds {
  quiz: QuizConsole
  layout: Pick<QuizLayout, 'chosen' | 'choose' | 'isFull' | 'isStandalone' | 'toggleFull'>
  openBank: (library: QuizLibrary) => void
  upload: () => Promise<void>
  openCamera: () => void
  openHistory: () => Promise<void>
  openDevices: () => void
  openCorrect: () => void
  openPresentation: (forSlides: boolean) => Promise<void>
}

/** All that the teacher does to a quiz, beside the question. */
export function createOperations(needs: OperationsNeeds) {
  const { quiz, layout, openBank, upload, openCamera, openHistory, openDevices, openCorrect, openPresentation } = needs
  const { state, attempt, isCollecting } = quiz
  const attempting = (run: () => unknown) => () => void attempt(run)

  const select = <Value extends string>(
    id: string,
    label: string,
    options: readonly (readonly [Value, string])[],
    chosen: Value,
    { choose, disabled = isCollecting(), title }: { choose: (value: Value) => void; disabled?: boolean; title?: string },
  ) => html`
    <label class="field">
      <span>${label}</span>
      <select id=${id} class="input" title=${title ?? nothing} ?disabled=${disabled}
        @change=${({ target }: Event) => choose((target as HTMLSelectElement).value as Value)}>
        ${options.map(([value, text]) => html`<option value=${value} .selected=${live(value === chosen)}>${text}</option>`)}
      </select>
    </label>`

  function receiver(): TemplateResult {
    const { snapshot, isBusy } = state
    const { running = false, receiverError, scope, summary = { bound: 0, online: 0, offline: 0 } } = snapshot ?? {}
    const [tone, text] = receiverError ? ['warn', '接收异常，请重试'] : running ? ['good', '接收服务已开启'] : ['plain', '接收服务未开启']
    return html`
      <section id="standalone-status" aria-label="接收服务">
        <p><b data-tone=${tone}>${text}</b><span>已绑定 ${summary.bound} · 在线 ${summary.online} · 离线 ${summary.offline}</span></p>
        <button class="button soft" ?disabled=${isBusy || !scope} @click=${attempting(quiz.toggleReceiver)}>${receiverSwitch(state)}</button>
      </section>`
  }

  function sources(): TemplateResult {
    const { slot, isBusy } = state
    const question = bankQuestionOf(slot)
    const library = question && libraryOf(question.id)
    const isStill = isBusy || isCollecting()
    const source = (text: string, isChosen: boolean, choose: () => unknown) =>
      html`<button ?disabled=${isStill} aria-pressed=${isChosen} @click=${attempting(choose)}>${text}</button>`
    return html`
      <div id="source-tabs" role="group" aria-label="题目来源">
        ${LIBRARIES.map(([value, text]) => source(text, library === value, () => openBank(value)))}
        ${source('上传题目', slot.source === 'image', upload)}
        ${source('拍照出题', slot.source === 'camera', openCamera)}
        ${source('仅题号', slot.source === 'number', quiz.showOnlyNumber)}
      </div>
      <div class="three">
        <button id="ppt-presentation" class="button soft" ?disabled=${isStill} @click=${attempting(() => openPresentation(true))}>PPT 答题</button>
        ${beyond()}
        <button id="clear-question" class="button quiet" ?hidden=${!question && !imageOf(slot)} ?disabled=${isStill}
          @click=${attempting(quiz.clear)}>清除题目</button>
      </div>`
  }

  /** What counts for the next question stands in the heading, so that the fields are opened only to change it. */
  function settings(): TemplateResult {
    const { slot, duration, policy } = state
    const question = bankQuestionOf(slot)
    const { mode, keys } = slot
    const isChoice = mode === 'single' || mode === 'multiple'
    // Only the teacher can say how a question is answered that doesn't say so itself.
    const isKnown = questionSpec(question) !== undefined
    const options = Object.entries({ ...(!KEYS[keys] && { [keys]: [...keys].join(' / ') }), ...KEYS })
    return html`
      <details id="quiz-settings" @toggle=${intoView}>
        <summary>
          作答与显示设置
          <span>${summary(state)}</span>
          ${icon('down')}
        </summary>
        ${question && html`<p id="source-caption">${sourceCaption(question)}</p>`}
        <form id="answer-settings" @submit=${(event: Event) => event.preventDefault()}>
          ${
            isKnown
              ? nothing
              : select('answer-mode', '题型', MODES, mode, {
                  title: MODE_HINTS[mode],
                  choose: (mode) => quiz.changeSlot({ mode, keys: keys || 'ABCD' }),
                })
          }
          <label class="field">
            <span>题号</span>
            <input id="question-number" class="input" maxlength="24" autocomplete="off" .value=${live(slot.number)} ?disabled=${isCollecting()}
              @input=${({ target }: Event) => quiz.changeSlot({ number: (target as HTMLInputElement).value })}>
          </label>
          ${
            isKnown || !isChoice
              ? nothing
              : select('answer-keys', '选项', options, keys, {
                  title: '题库题目自动带入；上传、拍照和仅题号可手动设置',
                  choose: (keys) => quiz.changeSlot({ keys }),
                })
          }
          ${select('duration', '时长', DURATIONS, `${duration}` as '0', { choose: (value) => quiz.change({ duration: Number(value) }) })}
          ${select('answer-policy', '个人重复作答', POLICIES, policy, {
            title: '小组模式每次提交新增一份，收满人数后停止',
            choose: (policy: AnswerPolicy) => quiz.change({ policy }),
          })}
        </form>
        <div id="layout-tabs" class="tabs" role="group" aria-label="题目布局">
          ${LAYOUTS.map(([value, text]) => html`<button aria-pressed=${value === layout.chosen()} @click=${() => layout.choose(value)}>${text}</button>`)}
        </div>
      </details>`
  }

  /** Where else the question can go. */
  const beyond = () => html`
    <button id="presentation-button" class="button soft" ?hidden=${state.slot.source === 'bank'}
      @click=${attempting(() => openPresentation(false))}>悬浮答题显示</button>
    <button id="paper-grading-button" class="button soft" ?hidden=${!state.snapshot?.canGrade} ?disabled=${state.isBusy}
      @click=${attempting(quiz.grade)}>展台批改本题</button>`

  const tools = () => html`
    <div class="three">
      <button id="devices-toggle" class="button soft" @click=${openDevices}>
        设备管理 <span id="device-count">${state.snapshot?.devices.length ?? 0} ▸</span>
      </button>
      <button id="history-button" class="button soft" ?disabled=${state.isBusy} @click=${attempting(openHistory)}>课堂记录</button>
      ${
        layout.isFull() && layout.isStandalone()
          ? nothing // The bar above has it.
          : html`<button id="fullscreen" class="button soft" @click=${attempting(layout.toggleFull)}>${layout.isFull() ? '退出全屏' : '全屏展示'}</button>`
      }
      ${isCollecting() ? beyond() : nothing}
    </div>`

  return {
    /** The part that scrolls. */
    tools: (figures: Figures) => html`
      ${receiver()}
      ${isCollecting() ? nothing : sources()}
      ${settings()}
      <details @toggle=${intoView}>
        <summary>作答明细与未答名单${icon('down')}</summary>
        ${answerList(figures)}
      </details>
      ${tools()}`,
    /** The buttons that are pressed at each question, which keep their place. */
    steps(figures: Figures): TemplateResult {
      const isOn = isCollecting()
      return html`
        ${
          isOn
            ? nothing
            : html`
              <div class="three">
                <button id="previous" class="button soft" data-moves-on ?disabled=${state.isBusy} @click=${attempting(() => quiz.move(-1))}>上一题</button>
                <button id="next" class="button soft" data-moves-on ?disabled=${state.isBusy} @click=${attempting(() => quiz.move(1))}>下一题</button>
                <button id="correct-button" class="button soft" ?disabled=${!figures.item} @click=${openCorrect}>设置答案</button>
              </div>`
        }
        ${
          isOn
            ? html`<button id="stop" class="button" @click=${attempting(quiz.stop)}>${icon('stop')}结束收答</button>`
            : html`<button id="start" class="button" ?disabled=${state.isBusy || !state.snapshot?.scope} @click=${attempting(quiz.start)}>${icon('play')}开始收答</button>`
        }`
    },
  }
}

export const receiverSwitch = ({ snapshot }: Pick<ConsoleState, 'snapshot'>): string => {
  if (snapshot?.receiverError) return '重试接收'
  if (!snapshot?.running) return '开启接收'
  return snapshot.current?.status === 'active' ? '结束并关闭接收' : '关闭接收'
}

/** `第 3 题 · 单选 · A—D · 60秒` */
function summary({ slot, duration }: ConsoleState): string {
  const { mode, keys } = specOf(slot)
  const word = keys.join('')
  const options = mode === 'single' || mode === 'multiple' ? (KEYS[word] ?? word) : ''
  return [`第 ${slot.number || '—'} 题`, labelOf(MODES, mode), options, labelOf(DURATIONS, `${duration}`)].filter(Boolean).join(' · ')
}

/** Scrolls to what somebody has unfolded. */
const intoView = ({ target }: Event) => {
  const details = target as HTMLDetailsElement
  if (details.open) details.scrollIntoView({ block: 'start' })
}

const labelOf = (options: readonly (readonly [string, string])[], value: string) => options.find(([each]) => each === value)?.[1] ?? ''
