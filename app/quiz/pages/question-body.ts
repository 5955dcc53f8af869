import { assign } from '../../desktop/shared/assign'
import { fitToScreen, scaleWithScreen } from '../../question-text/kit/fit-question'
import { type PictureFor, written } from '../../question-text/kit/safe-html'

// The parts of a question as the pages of both quizzes draw them.

/** Pictures in a text come only from where `picture` has them. */
type Content = { text: string; html?: string }
const write = (content: Content, picture?: PictureFor) => written(content, { widestCell: 12, picture })

export function stemOf(content: Content, picture?: PictureFor): HTMLElement {
  const stem = create('div', content.html ? 'stem markup' : 'stem')
  stem.append(write(content, picture))
  return stem
}

/** Makes a picture that takes its room as soon as it has loaded. */
export function pictureOf(alt: string, area: HTMLElement): HTMLImageElement {
  const image = assign(new Image(), { alt })
  image.onload = () => {
    if (scaleWithScreen(image)) fitToScreen(area)
  }
  return image
}

/** Fills an option with its letter and what that stands for. */
export function fillOption(place: HTMLElement, key: string, content: Content, picture?: PictureFor): HTMLElement {
  const text = create('span')
  text.append(write(content, picture))
  if (key) place.append(assign(create('b'), { textContent: key }))
  place.append(text)
  return place
}

export const create = (tag: string, className = '') => assign(document.createElement(tag), { className })
