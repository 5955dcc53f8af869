import { html, render } from 'lit-html'
import { element } from '../../../page-kit/element'
import { everySecond } from '../../../page-kit/every-second'
import { fitNow } from '../../../page-kit/fit-text'
import { icon } from '../../../page-kit/icons'
import { reportDrag } from '../../../page-kit/report-drag'
import { takeNoPress } from '../../../page-kit/take-no-press'
import type { PresentationState, QuizPresentationBridge } from '../../shared/channels'
import { timeLeft } from '../../shared/distribution'
import { overlayView } from '../../shared/overlay-view'
import { textOf } from '../failure'
import { createPictureCanvas } from './picture-canvas'

// The page of each of the three windows above the slides: the class's answers, the buttons, or a picture behind both.

declare const quizPresentation: QuizPresentationBridge

/** A finger that only presses trembles this far, in pixels of the screen. */
const TREMBLE = 4

const kind = ['banner', 'canvas'].find((name) => name === new URLSearchParams(location.search).get('kind')) ?? 'controls'
const showPicture = createPictureCanvas(element('canvas'), element('picture') as HTMLImageElement)
let state: PresentationState | undefined
let isBusy = false
let problem = ''

function take(next: PresentationState): void {
  if (next.current?.status !== state?.current?.status) takeNoPress()
  state = next
  problem = next.error
  draw()
}

async function act(action: 'read' | 'hide' | 'edit' | 'start' | 'restart' | 'stop'): Promise<void> {
  if (isBusy) return
  isBusy = true
  draw()
  try {
    const outcome = await quizPresentation.action({ action })
    if (outcome.success) take(outcome)
    else problem = outcome.message
  } catch (error) {
    problem = textOf(error)
  }
  isBusy = false
  draw()
}

function draw(): void {
  if (!state) return
  document.documentElement.style.setProperty('--unit', `${state.scale}px`)
  if (kind === 'canvas') showPicture(state.imageUrl)
  else render(kind === 'banner' ? banner(state) : controls(state), element(kind))
  if (kind === 'banner') fitOptions(element('options'))
}

/** All options are seen at once: side by side with their counts, else above them, and then as large as there is room. */
function fitOptions(options: HTMLElement): void {
  options.classList.remove('above')
  if (options.scrollHeight <= options.clientHeight) return
  options.classList.add('above')
  fitNow(options)
}

function banner(shown: PresentationState) {
  const { title, options, answered, phase } = overlayView(shown)
  const { current, online } = shown
  const time = current?.status === 'active' && current.deadline ? timeLeft(current.deadline, Date.now(), 1) : ''
  return html`
    <b class="number">${title}</b>
    <ul id="options">${options.map(({ label, count }) => html`<li><b>${label}</b><span>${count}</span></li>`)}</ul>
    <span class="devices">设备<br>${online}</span>
    <span>已答 <b>${answered}</b></span>
    <span class="phase" data-phase=${phase}>${phase} <time>${time}</time></span>`
}

function controls(shown: PresentationState) {
  const { text, action } = overlayView(shown).main
  const isStill = isBusy || shown.busy
  return html`
    <header>
      ${problem ? html`<b class="problem" role="alert" title=${problem}>${problem}</b>` : html`<b>${icon('grip')}答题操作</b>`}
      <button class="window-button" title="收起显示，继续接收答案" aria-label="收起显示" @click=${() => act('hide')}>${icon('close')}</button>
    </header>
    <button class="button soft" ?disabled=${isStill} @click=${() => act('edit')}>答题设置</button>
    <button class="button" ?disabled=${isStill || !action} @click=${() => action && act(action)}>${text}</button>`
}

/** Moves follow each other as the hand made them; one that fails is made up for by the next. */
let moves = Promise.resolve()
function drag(phase: 'start' | 'move' | 'end' | 'cancel', { x, y }: { x: number; y: number }): void {
  moves = moves
    .then(() => quizPresentation.action({ action: 'drag', phase, x, y }))
    .then(
      () => {},
      () => {},
    )
}

function dragBy(handle: HTMLElement): void {
  let [from, at] = [
    { x: 0, y: 0 },
    { x: 0, y: 0 },
  ]
  let isMoved = false
  reportDrag(
    handle,
    (pointer) => {
      if ('screenX' in pointer) at = { x: pointer.screenX, y: pointer.screenY }
      if (pointer.phase === 'start') [from, isMoved] = [at, false]
      isMoved ||= Math.hypot(at.x - from.x, at.y - from.y) >= TREMBLE
      if (pointer.phase !== 'move' || isMoved) drag(pointer.phase, at)
    },
    'button',
  )
}

document.body.dataset.kind = kind
element(kind).hidden = false
if (kind !== 'canvas') dragBy(element(kind))
window.addEventListener('keydown', ({ key }) => {
  if (key === 'Escape') void act('hide')
})
quizPresentation.onState(take)
everySecond(draw)
void act('read')
