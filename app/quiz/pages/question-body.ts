import { fitQuestion, scaleWithScreen } from '../../page-kit/fit-question'
import { type PictureFor, written } from '../../page-kit/safe-html'

// The parts of a question as the pages of both quizzes draw them.

/** Pictures in a text come only from where `picture` has them. */
type Content = { text: string; html?: string }
const write = (content: Content, picture?: PictureFor) => written(content, { widestCell: 12, picture })

export function stemOf(content: Content, picture?: PictureFor): HTMLElement {
  const stem = create('div', content.html ? 'stem markup' : 'stem')
  stem.append(write(content, picture))
  return stem
}

/**
 * Makes a question as large as its area allows, and never too small for the last row: the least size depends on the
 * screen, however large the pane is.
 */
export function fit(area: HTMLElement): void {
  if (!area.clientHeight) return
  area.style.fontSize = `calc(var(--question) * ${screen.width / 1920}px)`
  fitQuestion(area)
}

/** Makes a picture that takes its room as soon as it has loaded. */
export function pictureOf(alt: string, area: HTMLElement): HTMLImageElement {
  const image = Object.assign(new Image(), { alt })
  image.onload = () => {
    scaleWithScreen(image)
    fit(area)
  }
  return image
}

/** Fills an option with its letter and what that stands for. */
export function fillOption(place: HTMLElement, key: string, content: Content, picture?: PictureFor): HTMLElement {
  const text = create('span')
  text.append(write(content, picture))
  if (key) place.append(Object.assign(create('b'), { textContent: key }))
  place.append(text)
  return place
}

export const create = (tag: string, className = '') => Object.assign(document.createElement(tag), { className })
