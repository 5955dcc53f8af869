import { assign } from '../../../desktop/shared/assign'
import { orThrow } from '../../../desktop/shared/outcome'
import { textForPeople } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { takeNoPress } from '../../../page-kit/take-no-press'
import { drawWindowHead } from '../../../page-kit/window-head'
import { fitQuestion, scaleWithScreen } from '../../../question-text/kit/fit-question'
import { findTypesetterBy, LONGEST_IN_TEXT, typesetFormulas } from '../../../question-text/kit/question-text'
import type { AiModel, AiSolution, AiSolveTask } from '../../shared/ai-solve'
import type { PushedQuestionAiBridge } from '../../shared/channels'
import { arePrinted } from '../../shared/pushed-question'

drawWindowHead()

declare const pushedQuestionAI: PushedQuestionAiBridge

/** The smallest type of a long question. It may be small, because only the teacher reads it here. */
const SMALLEST = 18
const READY = '点击开始后调用所选模型。'
const button = (id: string) => element(id) as HTMLButtonElement
const [answer, solution] = ['answer', 'solution'].map((id) => element(id) as HTMLTextAreaElement) as [
  HTMLTextAreaElement,
  HTMLTextAreaElement,
]
const model = element('model') as HTMLSelectElement

let task: AiSolveTask | undefined
let isBusy = false
let newestLoad = 0
let areModelsKnown = false

function say(message: string, tone: 'plain' | 'warn' = 'plain'): void {
  element('status').textContent = message
  element('status').dataset.tone = tone
}

const complain = (error: unknown) => say(textForPeople(error) || '操作没有完成，请重试', 'warn')

/** Shows the question that the window is for. One that is there already stays as it is, with all that was written. */
async function load(): Promise<void> {
  const ticket = ++newestLoad
  try {
    const read = orThrow(await pushedQuestionAI.read())
    if (ticket !== newestLoad) return
    if (read.task.taskKey !== task?.taskKey) begin(read.task, read.result)
    else if (!areModelsKnown) say(READY)
    const { models } = orThrow(await pushedQuestionAI.models())
    if (ticket === newestLoad) offer(models)
  } catch (error) {
    if (ticket === newestLoad) complain(error)
  }
}

function begin(next: AiSolveTask, result: AiSolution | null): void {
  task = next
  element('title').textContent = `第${next.index + 1}题 · ${next.title}`
  element('pictures').replaceChildren(...next.questionImages.map(picture))
  fill(result)
  say(READY)
  drawTexts()
}

function picture(src: string): HTMLImageElement {
  const image = assign(new Image(), { src, alt: '题目配图' })
  image.onload = () => {
    if (scaleWithScreen(image)) fit()
  }
  return image
}

const fit = () => fitQuestion(element('question'), SMALLEST)

function fill(result: AiSolution | null): void {
  answer.value = result?.answer ?? ''
  solution.value = result?.solution ?? ''
  button('adopt').disabled = !result
  button('solve').classList.toggle('soft', result !== null)
  drawPreview()
}

/** Offers the models. The chosen one stays chosen; if there is only one, it is chosen at once. */
function offer(models: AiModel[]): void {
  areModelsKnown = true
  const before = model.value
  const entries = models.map(({ id, provider }) => new Option(provider ? `${provider} · ${id}` : id, id))
  model.replaceChildren(new Option('选择已配置模型', ''), ...entries)
  model.value = models.some(({ id }) => id === before) ? before : models.length === 1 ? (models[0]?.id ?? '') : ''
}

function drawTexts(): void {
  if (!task) return
  const { questionText, options } = task
  write(element('text'), questionText)
  const lines = (arePrinted(options, { text: questionText, html: '' }) ? [] : options).map(({ key, text }) => {
    const line = document.createElement('p')
    write(line, `${key}. ${text}`)
    return line
  })
  element('options').replaceChildren(...lines)
  fit()
  drawPreview()
}

const drawPreview = () => write(element('preview'), [answer.value, solution.value].filter(Boolean).join('\n\n'))

/** Shows a text with its formulas as the class reads it in the question's own window, where prices are none. */
function write(place: Element, text: string): void {
  place.textContent = text
  typesetFormulas(place, { longest: LONGEST_IN_TEXT })
}

/** Runs one thing at a time, for the question that was on view when it began. */
async function work(act: (own: AiSolveTask) => Promise<void>): Promise<void> {
  if (isBusy || !task) return
  const own = task
  isBusy = true
  button('solve').disabled = button('adopt').disabled = true
  try {
    await act(own)
  } catch (error) {
    if (task === own) complain(error)
  }
  isBusy = false
  button('solve').disabled = false
}

button('solve').onclick = () =>
  work(async (own) => {
    say('正在解题…')
    const { result } = orThrow(await pushedQuestionAI.solve({ taskKey: own.taskKey, model: model.value }))
    if (task !== own) return
    fill(result)
    if (result.uncertain) say('AI标记为待确认，请核对题干、配图和结论。', 'warn')
    else say('解题完成，请老师核对。')
  })

button('adopt').onclick = () =>
  work(async ({ taskKey }) => {
    const outcome = await pushedQuestionAI.adopt({ taskKey, answer: answer.value, solution: solution.value })
    // The teacher can correct an answer that was refused, and try again.
    button('adopt').disabled = outcome.success
    say(outcome.message ?? '', outcome.success ? 'plain' : 'warn')
  })

for (const field of [answer, solution]) field.oninput = drawPreview
findTypesetterBy(pushedQuestionAI.typesetter)
document.addEventListener('desktop-question-math-ready', fit)
window.addEventListener('resize', fit)
pushedQuestionAI.onUpdate(() => void load())
takeNoPress()
void load()
