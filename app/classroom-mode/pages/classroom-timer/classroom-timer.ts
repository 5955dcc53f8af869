import { html, nothing, render } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { clockOf } from '../../../desktop/shared/china-time'
import { failure } from '../../../desktop/shared/outcome'
import { ask, listen } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { icon } from '../../../page-kit/icons'
import { takeNoPress } from '../../../page-kit/take-no-press'
import type { ClassroomTimerAction, ClassroomTimerState } from '../../shared/classroom-timer'

// The main process counts. This page shows the time, and counts on by itself until it is told the next state.

const MINUTES = [1, 3, 5, 10, 15, 20, 30, 45]
const MORE = [1, 3, 5]
const DRAW_EVERY_MS = 200
/** How long the buttons are shown after a touch. Without one, the whole screen has only the time. */
const CONTROLS_MS = 5000

const more = element('more') as HTMLDialogElement
let state: ClassroomTimerState | undefined
let toldAt = 0
let isBusy = false
let message = ''
let startsCompact = false
let hideControls = 0
let areControlsShown = false

function take(next: ClassroomTimerState): void {
  if (state && state.mode !== next.mode) {
    takeNoPress()
    areControlsShown = false
  }
  state = next
  toldAt = performance.now()
  draw()
}

async function act(action: ClassroomTimerAction): Promise<void> {
  if (isBusy) return
  isBusy = true
  draw()
  const answer = await ask('classroom-timer-action', action).catch(() => failure('倒计时暂不可用'))
  isBusy = false
  message = answer.success ? '' : answer.message
  if (answer.success) {
    if (action.action === 'add') more.close()
    take(answer.state)
  }
  draw()
}

function now(): { status: ClassroomTimerState['status']; left: number; part: number } {
  if (!state) return { status: 'ready', left: 0, part: 0 }
  const left = state.status === 'running' ? Math.max(0, state.remainingMs - (performance.now() - toldAt)) : state.remainingMs
  const status = state.status === 'running' && !left ? 'finished' : state.status
  return { status, left, part: state.totalMs ? left / state.totalMs : 0 }
}

const clock = (ms: number) => clockOf(Math.ceil(ms / 1000))

const numbersOf = (form: HTMLFormElement) =>
  [...form.querySelectorAll<HTMLInputElement>('input[type=number]')].map(({ valueAsNumber }) => valueAsNumber || 0)

function startOwn(event: Event): void {
  event.preventDefault()
  const [minutes = 0, seconds = 0] = numbersOf(event.target as HTMLFormElement)
  void act({ action: 'start', seconds: minutes * 60 + seconds, compact: startsCompact })
}

const setup = () => html`
  <header><h1>课堂倒计时</h1>
    <button class="window-button" aria-label="关闭" @click=${() => act({ action: 'close' })}>${icon('close')}</button></header>
  <h2>选择倒计时时长</h2>
  <div class="presets">${MINUTES.map(
    (minutes) => html`<button ?disabled=${isBusy} class=${minutes === 5 ? 'usual' : ''}
      @click=${() => act({ action: 'start', seconds: minutes * 60, compact: startsCompact })}><b class="numbers">${minutes}</b>分钟</button>`,
  )}</div>
  <form class="own" @submit=${startOwn}>
    <span>自定义</span>
    <label><input class="input numbers" type="number" min="0" max="1440" value="5" aria-label="分钟">分钟</label>
    <label><input class="input numbers" type="number" min="0" max="59" value="0" aria-label="秒">秒</label>
    <p class="message" role="alert">${message}</p>
    <label class="check"><input type="checkbox" .checked=${live(startsCompact)} @change=${({ target }: Event) => {
      startsCompact = (target as HTMLInputElement).checked
    }}>从右上角小窗开始</label>
    <button class="button" ?disabled=${isBusy}>开始倒计时</button>
  </form>`

function running() {
  const { status, left, part } = now()
  const isFull = state?.mode === 'full'
  const label = status === 'finished' ? '时间到' : status === 'paused' ? '已暂停' : '倒计时进行中'
  const tone = part > 0.4 ? 'good' : part > 0.1 ? 'soon' : 'last'
  const pauses = status === 'running'
  return html`
    <p class="status" role="status">${label}</p>
    <time class="numbers ${status}">${clock(left)}</time>
    <div class="bar ${tone}"><i style="width: ${part * 100}%"></i></div>
    <div class="quick">
      <button class="button soft" ?disabled=${isBusy || status === 'finished'} @click=${() => act({ action: pauses ? 'pause' : 'resume' })}>
        ${icon(pauses ? 'pause' : 'play')}${pauses ? '暂停' : '继续'}</button>
      <button class="button soft" ?disabled=${isBusy} @click=${() => act({ action: 'fullscreen', enabled: !isFull })}>
        ${icon(isFull ? 'leave-fullscreen' : 'fullscreen')}${isFull ? '右上角小窗' : '全屏'}</button>
      <button class="button soft" ?disabled=${isBusy} @click=${() => act({ action: 'close' })}>${icon('close')}关闭</button>
    </div>
    ${
      isFull
        ? html`<div class="quick ${areControlsShown ? '' : 'away'}">
            <button class="button soft" ?disabled=${isBusy} @click=${() => act({ action: 'restart' })}>${icon('refresh')}重新开始</button>
            <button class="button soft" ?disabled=${isBusy} @click=${openMore}>${icon('plus')}增加时长</button>
            <button class="button soft" ?disabled=${isBusy} @click=${() => act({ action: 'settings' })}>${icon('timer')}重新设置</button>
          </div>`
        : nothing
    }
    <p class="message" role="alert">${more.open ? '' : message}</p>`
}

function openMore(): void {
  message = ''
  more.showModal()
  draw()
}

function addOwn(event: Event): void {
  event.preventDefault()
  const [minutes = 0] = numbersOf(event.target as HTMLFormElement)
  void act({ action: 'add', seconds: minutes * 60 })
}

const moreTime = () => html`
  <header><h2>增加时长</h2><button class="window-button" aria-label="关闭" @click=${() => more.close()}>${icon('close')}</button></header>
  <p>接着当前倒计时增加，不会重新开始。</p>
  <div class="buttons">${MORE.map(
    (minutes) =>
      html`<button class="button soft" ?disabled=${isBusy} @click=${() => act({ action: 'add', seconds: minutes * 60 })}>＋${minutes}分钟</button>`,
  )}</div>
  <form class="own" @submit=${addOwn}>
    <label><input class="input numbers" type="number" min="1" max="1440" value="1" aria-label="分钟">分钟</label>
    <button class="button" ?disabled=${isBusy}>确认增加</button>
  </form>
  <p class="message" role="alert">${message}</p>`

function draw(): void {
  if (!state) return
  document.body.dataset.mode = state.mode
  render(state.mode === 'setup' ? setup() : running(), element('timer'))
  if (more.open) render(moreTime(), more)
}

/** Shows the buttons for some seconds, since somebody is at the board. */
function showControls(): void {
  areControlsShown = true
  clearTimeout(hideControls)
  hideControls = window.setTimeout(() => {
    areControlsShown = more.open
    if (more.open) showControls()
    draw()
  }, CONTROLS_MS)
  draw()
}

document.addEventListener('pointerdown', showControls)
document.addEventListener('keydown', (event) => {
  if (more.open || event.target instanceof HTMLInputElement || !state || state.mode === 'setup') return
  if (event.key === 'Tab') showControls()
  else if (event.key === 'Escape' && state.mode === 'full') void act({ action: 'fullscreen', enabled: false })
  else if (event.key === ' ' && !(event.target instanceof HTMLButtonElement))
    void act({ action: now().status === 'running' ? 'pause' : 'resume' })
})
document.addEventListener('visibilitychange', () => !document.hidden && void ask('classroom-timer-read').then(take))
listen('classroom-timer-state', take)
void ask('classroom-timer-read').then(take)
takeNoPress()
setInterval(() => !document.hidden && state?.status === 'running' && draw(), DRAW_EVERY_MS)
