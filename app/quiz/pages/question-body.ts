import { fitQuestion, scaleWithScreen } from '../../page-kit/fit-question'
import { EMPHASIS_AND_LISTS, FORMULA_ELEMENTS, QUESTION_ELEMENTS, safeHtml } from '../../page-kit/safe-html'

// What the pages of both quizzes draw a question with.

const ELEMENTS = [...QUESTION_ELEMENTS, ...EMPHASIS_AND_LISTS, ...FORMULA_ELEMENTS]

/** Pictures in a text come only from where `picture` has them. */
export const copyOf = (markup: string, picture?: (place: string) => Node | string) =>
  safeHtml(markup, { elements: ELEMENTS, unwrap: true, widestCell: 12, ...(picture && { picture }) })

export function stemOf({ html, text }: { html: string; text: string }, picture?: (place: string) => Node | string): HTMLElement {
  const stem = create('div', html ? 'stem markup' : 'stem')
  stem.append(html ? copyOf(html, picture) : text)
  return stem
}

/** As large as the area allows, and never too small for the last row: that goes by the screen, however large the pane is. */
export function fit(area: HTMLElement): void {
  if (!area.clientHeight) return
  area.style.fontSize = `calc(var(--question) * ${screen.width / 1920}px)`
  fitQuestion(area)
}

/** Takes its room as soon as it is there. */
export function pictureOf(alt: string, area: HTMLElement): HTMLImageElement {
  const image = Object.assign(new Image(), { alt })
  image.onload = () => {
    scaleWithScreen(image)
    fit(area)
  }
  return image
}

/** A letter and what it stands for. */
export function fillOption(place: HTMLElement, key: string, content: { text: string; html?: string }): HTMLElement {
  const text = create('span')
  text.append(content.html ? copyOf(content.html) : content.text)
  if (key) place.append(Object.assign(create('b'), { textContent: key }))
  place.append(text)
  return place
}

export const create = (tag: string, className = '') => Object.assign(document.createElement(tag), { className })
