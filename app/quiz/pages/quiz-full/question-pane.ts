import { unit } from '../../../page-kit/box'
import { fitQuestion, scaleWithScreen } from '../../../page-kit/fit-question'
import { typesetFormulas } from '../../../page-kit/question-text'
import { EMPHASIS_AND_LISTS, FORMULA_ELEMENTS, QUESTION_ELEMENTS, safeHtml } from '../../../page-kit/safe-html'
import type { BankOption, QuizBankQuestion } from '../../../questions/shared/question-library'
import { bankQuestionOf, imageOf, type QuestionSlot, sourceIdOf } from '../../shared/question-slot'
import { answerText, keyOf, questionSpec } from '../../shared/question-spec'
import type { QuestionCache } from './question-cache'

/** What the last row can read, in pixels of a screen that is 1920 wide. */
const SMALLEST = 28
const MARKUP = { elements: [...QUESTION_ELEMENTS, ...EMPHASIS_AND_LISTS, ...FORMULA_ELEMENTS], unwrap: true, widestCell: 12 }

/** Shows a question as large as its pane allows. */
export function createQuestionPane(area: HTMLElement, cache: QuestionCache) {
  let drawn = ''

  const fit = () => {
    if (area.clientHeight) fitQuestion(area, (SMALLEST * screen.width) / 1920 / unit())
  }

  function drawQuestion(question: QuizBankQuestion): void {
    const stem = create('div', question.questionHtml ? 'stem markup' : 'stem')
    stem.append(question.questionHtml ? copy(question.questionHtml) : question.questionText || question.title)
    const pictures = create('div', 'pictures')
    const text = create('div', 'text')
    text.append(stem, pictures)
    area.replaceChildren(text, optionsOf(question))
    typesetFormulas(area)
    void cache.pictures(question).then((found) => {
      if (!pictures.isConnected) return
      pictures.append(...found.map(({ dataUrl }) => picture(dataUrl, '题目配图')))
    })
  }

  function picture(url: string, alt: string): HTMLImageElement {
    const image = Object.assign(new Image(), { src: url, alt })
    image.onload = () => {
      scaleWithScreen(image)
      fit()
    }
    return image
  }

  new ResizeObserver(fit).observe(area)
  document.addEventListener('desktop-question-math-ready', fit)

  return {
    /** False where it has nothing to show but a number. */
    show(slot: QuestionSlot): boolean {
      const question = bankQuestionOf(slot)
      const image = imageOf(slot)
      const next = question || image ? `${slot.source} ${sourceIdOf(slot)}` : ''
      area.hidden = !next
      if (next === drawn) return next !== ''
      drawn = next
      area.classList.toggle('whole', !!image)
      area.replaceChildren()
      if (question) drawQuestion(question)
      else if (image) area.append(Object.assign(new Image(), { src: image.dataUrl, alt: image.label || '题目图片' }))
      area.scrollTo(0, 0)
      fit()
      return next !== ''
    },
    /** The same question may have changed, or its room. */
    redraw(): void {
      drawn = ''
    },
    fit,
  }
}

function optionsOf(question: QuizBankQuestion): HTMLElement {
  const list = create('ul', 'options')
  const isBoolean = questionSpec(question)?.mode === 'boolean'
  list.append(...(isBoolean ? ['T', 'F'].map((key) => row('', answerText(key, 'boolean'))) : question.options.map(option)))
  return list
}

const option = (given: BankOption, index: number) => row(keyOf(given, index), given.html ? copy(given.html) : given.text)

function row(key: string, content: Node | string): HTMLElement {
  const place = create('li')
  const text = create('span')
  text.append(content)
  if (key) place.append(Object.assign(create('b'), { textContent: key }))
  place.append(text)
  return place
}

/** Pictures come with the question alone, never from what stands in its text. */
const copy = (markup: string) => safeHtml(markup, MARKUP)

const create = (tag: string, className = '') => Object.assign(document.createElement(tag), { className })
