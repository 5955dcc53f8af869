import { element } from '../../../page-kit/element'
import type { ListId } from '../../shared/module-rows'
import { isCustom } from './shown'

// How high things stand in a card is found by drawing them into a copy of it, which nobody sees. The cards themselves are
// touched once it is known how all of them will stand: the browser then works out the page once, and not again and again.

/** How a card is written: all that the height of its rows depends on, beside the settings. */
export interface Shape {
  width: number
  /** How much larger than usual. */
  growth?: number
  /** How many rows stand beside each other. */
  across?: number
  /** How the lessons are written. */
  form?: 'large' | 'small' | 'tight' | ''
}

export const bodyOf = (id: ListId) => element(`${id}Body`)
export const cardOf = (id: ListId) => bodyOf(id).parentElement as HTMLElement

export function setStyle({ style }: HTMLElement, name: string, value: string | number): void {
  if (style.getPropertyValue(name) !== `${value}`) style.setProperty(name, `${value}`)
}

/** Writes a card in another shape. */
export function reshape(card: HTMLElement, body: HTMLElement, { growth = 1, across = 1, form = '' }: Omit<Shape, 'width'>): void {
  setStyle(card, '--growth', growth)
  setStyle(body, '--across', across)
  if (body.dataset.form !== form) body.dataset.form = form
}

/** What `read` finds while `rows` stand in a copy of a card. The copy has one of the card's region around it, for its styles. */
export function inCopy<Found>(
  id: ListId,
  shape: Shape,
  rows: readonly Node[],
  read: (body: HTMLElement, card: HTMLElement) => Found,
): Found {
  const card = cardOf(id)
  const copy = card.cloneNode(true) as HTMLElement
  const body = copy.querySelector('.body') as HTMLElement
  copy.hidden = false
  copy.style.cssText += '; position: static; width: auto; height: auto'
  body.removeAttribute('style')
  delete body.dataset.grid
  body.replaceChildren(...rows)
  reshape(copy, body, shape)

  const region = card.parentElement?.cloneNode() as HTMLElement
  region.hidden = false
  region.style.cssText = `position: absolute; inset: auto; display: block; width: ${shape.width}px; height: auto; visibility: hidden`
  region.append(copy)
  // Styles tell cards on the sheet from those on a teacher's canvas.
  const place = isCustom() ? document.body : element('sheet')
  place.append(region)
  const found = read(body, copy)
  region.remove()
  return found
}
