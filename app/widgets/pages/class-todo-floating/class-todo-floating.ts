import { html, nothing, render } from 'lit-html'
import { failure } from '../../../desktop/shared/outcome'
import { ask, listen, tell, textForPeople } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { fitText } from '../../../page-kit/fit-text'
import { icon } from '../../../page-kit/icons'
import { takeNoPress } from '../../../page-kit/take-no-press'
import { writtenText } from '../../../page-kit/written-text'
import { dragWindow } from '../../kit/drag-window'
import { resizeWindow } from '../../kit/resize-window'
import type { ClassTodoItem } from '../../shared/class-todo'
import { readingTime, type TodoSlide, todoSlides } from '../../shared/todo-slides'

/** More dots would push the words beside them away. */
const MOST_DOTS = 20

let items: readonly ClassTodoItem[] = []
let current = 0
let turning = 0
/** The to-do whose answer is on its way. */
let answering: string | undefined
/** Why the last answer did not arrive, as long as its to-do is shown. */
let problem = ''

listen('class-todo-items', (news) => {
  items = news
  show(0)
})
dragWindow(element('header'))
resizeWindow()
fitText(element('slide'))
draw()

function draw(): void {
  const slides = todoSlides(items)
  const slide = slides[current]
  clearTimeout(turning)
  render(headerOf(slide), element('header'))
  render(slide ? wordsOf(slide) : html`<p class="empty">暂无需要显示的班级待办</p>`, element('words'))
  render(slide ? footerOf(slide, slides) : nothing, element('footer'))
  if (slide && slides.length > 1) turning = window.setTimeout(() => show((current + 1) % slides.length), readingTime(slide.text))
}

/** A press that was meant for another to-do must not answer this one. */
function show(index: number): void {
  takeNoPress()
  problem = ''
  current = index
  draw()
}

function headerOf(slide?: TodoSlide) {
  return html`
    <h1>${slide ? html`<b class="one-line">${slide.teacher}</b>发送的班级待办` : '班级待办'}</h1>
    <span class="count">${items.length}条</span>
    <button class="window-button" title="刷新" @click=${() => tell('refresh-class-todos')}>${icon('refresh')}</button>
    <button class="window-button" title="关闭" @click=${() => tell('dismiss-class-todo-item', slide?.item.id ?? '')}>${icon('close')}</button>`
}

const wordsOf = ({ item, text, page, pages }: TodoSlide) => html`
  <h2>${item.title || '待办事项'}${pages > 1 ? ` (${page}/${pages})` : nothing}</h2>
  <p class="text">${writtenText(text)}</p>`

function footerOf({ item }: TodoSlide, slides: readonly TodoSlide[]) {
  const dot = (_: TodoSlide, index: number) => html`<i ?data-shown=${index === current}></i>`
  return html`
    ${problem ? html`<p class="failure" role="alert">${problem}</p>` : html`<p class="until">${item.until}</p>`}
    ${slides.length > MOST_DOTS ? html`<p class="place">${current + 1}/${slides.length}</p>` : slides.length > 1 ? html`<p class="dots" aria-hidden="true">${slides.map(dot)}</p>` : nothing}
    ${item.feedbackRequired ? feedbackButton(item) : nothing}`
}

function feedbackButton({ id, feedbackDone }: ClassTodoItem) {
  const label = feedbackDone ? '已反馈' : answering === id ? '反馈中...' : '反馈已收到'
  return html`<button class="button" ?disabled=${feedbackDone || !!answering} @click=${() => acknowledge(id)}>${label}</button>`
}

async function acknowledge(id: string): Promise<void> {
  if (answering) return
  answering = id
  problem = ''
  draw()
  const outcome = await ask('class-todo-feedback', id).catch((error) => failure(textForPeople(error)))
  answering = undefined
  if (!outcome.success) problem = outcome.message || '反馈失败'
  draw()
}
