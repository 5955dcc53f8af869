import { clockOf } from '../../../desktop/shared/china-time'
import { textForPeople } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { everySecond } from '../../../page-kit/every-second'
import { takeNoPress } from '../../../page-kit/take-no-press'
import { bringIntoView } from '../../../question-text/kit/fit-question'
import { findTypesetterBy } from '../../../question-text/kit/question-text'
import type { QuestionDisplayBridge } from '../../shared/channels'
import type { DesktopQuestionAction, QuestionDisplayView, ShownQuestion } from '../../shared/question-display'
import { clearTop } from '../clear-top'
import { createPictures } from './pictures'
import { kindOf } from './question-pane'
import { createSheets, isOnly } from './sheets'

declare const questionDisplay: QuestionDisplayBridge

type Act = DesktopQuestionAction extends infer Action ? (Action extends unknown ? Omit<Action, 'classId' | 'revision'> : never) : never

const button = (id: string) => element(id) as HTMLButtonElement
const [previous, answer, next] = [button('previous'), button('answer'), button('next')]
const [solve, grade] = [button('solve'), button('grade')]
const layouts = [...element('layout').querySelectorAll('button')]

let view: QuestionDisplayView | undefined
/** When the display closes, counted from the page's start, so that it stays right when somebody sets the PC's clock; 0 for never. */
let closesAt = 0
let isBusy = false
/** What has gone wrong; the next press clears it. */
let problem = ''
let newestRead = 0

const pictures = createPictures(questionDisplay.picture, () => {
  if (view) showStatus(view)
})
const sheets = createSheets(element('questions'), { pictures, launch })

function draw(next: QuestionDisplayView): void {
  const isSame = identityOf(next.questions) === identityOf(view?.questions ?? [])
  const places = isSame ? scrolledTo() : []
  const isRevealed = isSame && next.answerShown && !view?.answerShown
  if (next !== view) closesAt = next.displayExpiresAt && performance.now() + next.displayExpiresAt - Date.now()
  view = next
  const { questions, concurrentDeliveryCount } = next
  element('title').textContent = concurrentDeliveryCount > 1 ? '多份课堂题目' : questions[0]?.title || '课堂题目'
  element('summary').textContent = summaryOf(next)
  element('layout').hidden = next.displayMode !== 'question_window'
  pictures.keep([...questions, ...next.next])
  // Pictures that could not be fetched ahead of time are tried again.
  if (!isSame && pictures.forgetFailed()) sheets.forget()
  sheets.show(questions, next)
  scrollTo(places)
  if (isRevealed) for (const answer of document.querySelectorAll('.sheet:not(.ahead) .answer')) void bringIntoView(answer)
  showState(next)
}

const identityOf = (questions: ShownQuestion[]) => questions.map(({ id, index }) => `${index} ${id}`).join()

const areas = () => [...document.querySelectorAll('.sheet:not(.ahead) .question-area')]
const scrolledTo = () => areas().map(({ scrollTop }) => scrollTop)
function scrollTo(places: number[]): void {
  for (const [index, area] of areas().entries()) area.scrollTo(0, places[index] ?? 0)
}

function summaryOf(shown: QuestionDisplayView): string {
  const { questions, index, total } = shown
  const last = index + questions.length
  if (!questions.length) return ''
  const waiting = total - last
  const [first] = questions
  return [
    `第 ${questions.length > 1 ? `${index + 1}–${last}` : last} / ${total} 题`,
    waiting && `待显示 ${waiting} 题`,
    first && isOnly(questions, shown) && kindOf(first),
  ]
    .filter(Boolean)
    .join(' · ')
}

function showState(shown: QuestionDisplayView): void {
  const { available, index, total, displayQuestionCount: count, answerAvailable, answerShown, canGrade, questions } = shown
  const isStill = isBusy || !available
  const what = count > 1 ? '组' : '题'
  previous.textContent = `上一${what}`
  next.textContent = `下一${what}`
  answer.textContent = answerShown ? '隐藏答案' : '显示答案'
  previous.disabled = isStill || index === 0
  next.disabled = isStill || index + count >= total
  answer.disabled = isStill || !answerAvailable
  solve.hidden = !isOnly(questions, shown)
  grade.hidden = solve.hidden || !canGrade
  for (const layout of layouts) {
    layout.disabled = isStill
    layout.ariaPressed = String(Number(layout.dataset.count) === count)
  }
  showStatus(shown)
}

function showStatus({ available, answerShown, questions }: QuestionDisplayView): void {
  const states: [boolean, string][] = [
    [problem !== '', problem],
    [!available, '暂无题目'],
    [pictures.hasFailed(questions), '部分图片未能载入，请检查连接后重新下发题目'],
    [pictures.isLoading(questions), '正在读取配图…'],
    [answerShown, '答案已显示'],
  ]
  element('status').textContent = states.find(([is]) => is)?.[1] ?? '答案已隐藏'
}

async function read(): Promise<void> {
  const ticket = ++newestRead
  try {
    const found = await questionDisplay.read()
    if (ticket === newestRead) draw(found)
  } catch (error) {
    fail(textForPeople(error) || '题目暂时读取不到，请稍后重试')
  }
}

function fail(message: string): void {
  problem = message
  if (view) showStatus(view)
  else element('status').textContent = message
}

/** Sends one press at a time, with the revision that the page shows. */
async function act(action: Act): Promise<void> {
  if (isBusy || !view?.available) return
  const { classId, revision } = view
  problem = ''
  isBusy = true
  newestRead++
  try {
    const outcome = await questionDisplay.control({ ...action, classId, revision } as DesktopQuestionAction)
    isBusy = false
    if (outcome.success) return draw(outcome.view)
    await read()
    fail(outcome.message)
  } catch (error) {
    isBusy = false
    fail(textForPeople(error) || '操作没有完成，请重试')
  }
}

async function launch(action: 'solve' | 'grade', index: number, pressed: HTMLButtonElement): Promise<void> {
  if (isBusy || !view) return
  const { classId, revision } = view
  problem = ''
  pressed.disabled = true
  try {
    const outcome = await questionDisplay.ai({ action, index, classId, revision })
    if (!outcome.success) fail(outcome.message)
  } catch (error) {
    fail(textForPeople(error) || '暂时无法打开')
  }
  pressed.disabled = false
}

const pages = () => (view?.displayQuestionCount ?? 1) > 1
previous.onclick = () => act({ action: pages() ? 'previous-page' : 'previous' })
next.onclick = () => act({ action: pages() ? 'next-page' : 'next' })
answer.onclick = () => act({ action: view?.answerShown ? 'hide-answer' : 'show-answer' })
solve.onclick = () => launch('solve', view?.questions[0]?.index ?? 0, solve)
grade.onclick = () => launch('grade', view?.questions[0]?.index ?? 0, grade)
for (const layout of layouts) layout.onclick = () => act({ action: 'set-layout', count: Number(layout.dataset.count) })
element('close').onclick = () => questionDisplay.close()
element('minimize').onclick = () => questionDisplay.minimize()

findTypesetterBy(questionDisplay.typesetter)
document.addEventListener('desktop-question-math-ready', sheets.fit)
window.addEventListener('resize', sheets.fit)
questionDisplay.onTopCovered((height) => {
  clearTop(height)
  sheets.fit()
})
questionDisplay.onUpdate((revision) => {
  if (revision !== view?.revision) void read()
  else if (pictures.forgetFailed()) {
    sheets.forget()
    draw(view)
  }
})
everySecond(() => {
  const left = closesAt ? Math.max(0, Math.ceil((closesAt - performance.now()) / 1000)) : undefined
  const time = left === undefined ? '' : clockOf(left, 1)
  element('countdown').textContent = time && `${time} ${(view?.concurrentDeliveryCount ?? 0) > 1 ? '后移除到期任务' : '后关闭'}`
})

takeNoPress()
void read()
