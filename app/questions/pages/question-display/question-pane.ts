import { assign, extend } from '../../../desktop/shared/assign'
import { FORMULA, fitQuestion, scaleWithScreen } from '../../../question-text/kit/fit-question'
import { LONGEST_IN_TEXT, typesetFormulas } from '../../../question-text/kit/question-text'
import { written } from '../../../question-text/kit/safe-html'
import { arePrinted, QUESTION_TYPES } from '../../shared/pushed-question'
import type { ShownQuestion } from '../../shared/question-display'
import type { Pictures } from './pictures'

export interface PaneOptions {
  /** The question has the whole width of the window. */
  isAlone: boolean
  /** The question's number and its buttons stand above it, rather than in the window's own head and foot. */
  hasHead: boolean
  /** Several deliveries share the display. */
  isShared: boolean
  canGrade: boolean
  pictures: Pictures
  launch: (action: 'solve' | 'grade', index: number, pressed: HTMLButtonElement) => void
}

/** One question as the class sees it. Call `fit` once it is in its place. */
export function drawPane(question: ShownQuestion, { isAlone, hasHead, isShared, canGrade, pictures, launch }: PaneOptions) {
  const area = create('div', { className: 'question-area' })
  const fit = () => area.isConnected && fitQuestion(area)
  const inline = new Set<string>()

  /** A picture, or what stands there until it has come. */
  function picture(source: string, description = ''): Node {
    inline.add(source)
    const { url, loading } = pictures.get(source)
    if (url) return drawPicture(url, description)
    const place = create('span', { className: 'missing', textContent: url === null ? '〔图片未载入〕' : '〔图片读取中…〕' })
    if (url === undefined)
      void loading.then((loaded) => {
        if (loaded) {
          const image = drawPicture(loaded, description)
          assign(image.dataset, place.dataset)
          place.replaceWith(image)
          return
        }
        place.textContent = '〔图片未载入〕'
        fit()
      })
    return place
  }

  function drawPicture(url: string, description: string): HTMLImageElement {
    const image = create('img', { src: url, alt: description === FORMULA ? FORMULA : '题目配图' })
    image.onload = () => {
      if (scaleWithScreen(image)) fit()
    }
    return image
  }

  const block = (text: string, html: string, className: string) =>
    create('div', { className: html ? `${className} markup` : className }, written({ text, html }, { picture }))

  const stem = block(question.text, question.html, 'stem')
  const { options, answer, answerHtml, explanation } = question
  const list = create('ol', { className: 'options' })
  list.style.setProperty('--columns', isAlone ? '2' : '1')
  if (!arePrinted(options, question))
    for (const option of options)
      list.append(create('li', {}, create('b', { textContent: option.key }), create('span', {}, written(option, { picture }))))
  const beside = question.assets.filter((place) => !inline.has(place))
  area.append(stem, create('div', { className: 'pictures' }, ...beside.map((place) => picture(place))))
  if (list.hasChildNodes()) area.append(list)
  if (question.answerShown) {
    const text = [answer, explanation].filter(Boolean).join('\n') || '本题暂无参考答案'
    area.append(
      create('section', { className: 'answer' }, create('h2', { textContent: '参考答案与解析' }), block(text, answerHtml, 'answer-text')),
    )
  }
  typesetFormulas(area, { longest: LONGEST_IN_TEXT })

  const pane = create('article', { className: 'card pane' }, area)
  if (hasHead) pane.prepend(head())
  return extend(pane, { fit })

  function head(): HTMLElement {
    const act = (action: 'solve' | 'grade', textContent: string) => {
      const pressed = create('button', { className: 'button soft', textContent })
      pressed.onclick = () => launch(action, question.index, pressed)
      return pressed
    }
    const { title, index, total, deliveryIndex, deliveryTotal } = question
    const number = isShared ? ` · 第 ${deliveryIndex + 1} / ${deliveryTotal} 题` : `第 ${index + 1} / ${total} 题`
    return create(
      'header',
      {},
      // The title is cut off if it is too long, but never the number of the question.
      create(
        'b',
        {},
        create('span', { className: 'one-line', textContent: isShared ? title : '' }),
        create('span', { textContent: number }),
      ),
      create('span', { className: 'one-line grow', textContent: kindOf(question) }),
      act('solve', 'AI解题'),
      ...(canGrade ? [act('grade', 'AI批改')] : []),
    )
  }
}

/** The question's subject and its type. */
export const kindOf = ({ subject, type }: ShownQuestion) => [subject, QUESTION_TYPES[type] ?? '课堂题目'].filter(Boolean).join(' · ')

function create<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  members: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...content: (Node | string)[]
) {
  const made = assign(document.createElement(tag), members as never)
  made.append(...content)
  return made
}
