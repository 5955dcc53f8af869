// What a press is for: the button that it reaches, and what that does, as far as people can see.

const BUTTONS = 'button, a, summary, label, input, [role=button], [role=switch], [role=checkbox], [role=option], [role=menuitem]'
/** Fields that are typed into or choose from a list: a second press on them does no harm. */
export const TYPED = 'input:not([type=checkbox], [type=radio], [type=file], [type=submit]), textarea, select'
/** The main button of a view moves on, also where its words stay, as on 下一题. Others that do so say `data-moves-on`. */
export const MOVES_ON = '.button:not(.soft, .quiet), [data-moves-on]'
/** After a press the next row may stand under the finger, with the same button for somebody else. */
const ROWS = 'li, tr'
/** A row begins with the name of whom or what it is about. */
const NAME_LENGTH = 8
export const STATES = ['aria-pressed', 'aria-checked', 'aria-expanded', 'aria-label', 'title', 'value']

/** A finger that comes down in a gap presses the button nearest to it, up to 16 pixels away. */
const REACH = 16

export interface Point {
  clientX: number
  clientY: number
}
/** What an event says of a press. */
type Touched = Point & Pick<Event, 'target'>

/** The button that a press is for. A field and its label count as one button, but not a link that stands in the label. */
export function buttonOf(target: EventTarget | null): Element | undefined {
  const found = target instanceof Element ? target.closest(BUTTONS) : null
  const whole = (found?.matches('input') && found.closest('label')) || found
  return !whole || fieldOf(whole).matches(TYPED) ? undefined : whole
}

export const fieldOf = (button: Element): Element => (button instanceof HTMLLabelElement && button.control) || button

/**
 * What a press on a button does, as far as people can see. Numbers are left out, since they often only count on, as on a
 * tile with points; those in a row's name stay. At the click on a box itself, that is ticked already: `isClicked` tells what it did before.
 */
export function meaningOf(button: Element | undefined, isClicked = false): string {
  if (!button) return ''
  const field = fieldOf(button)
  const isTicked = field instanceof HTMLInputElement && field.type === 'checkbox' && field.checked !== isClicked
  const states = STATES.map((name) => button.getAttribute(name))
  const row = button.closest(ROWS)?.textContent?.trim() ?? ''
  const isUnfolded = button.closest('details')?.open
  const words = [button.localName, isTicked, isUnfolded, ...states, button.innerHTML, row].join('|').replace(/\d+/g, '')
  return row.slice(0, NAME_LENGTH) + words
}

export const distance = (one: Point, other: Point) => Math.hypot(one.clientX - other.clientX, one.clientY - other.clientY)

/** Where a press lands, which is beside the finger when this came down in a gap. */
export function placeOf({ target, clientX, clientY }: Touched): Point {
  const finger = { clientX, clientY }
  const box = buttonOf(target)?.getBoundingClientRect()
  if (!box) return finger
  const inside = (at: number, from: number, to: number) => Math.max(from + 1, Math.min(at, to - 1))
  const nearest = { clientX: inside(clientX, box.left, box.right), clientY: inside(clientY, box.top, box.bottom) }
  return distance(nearest, finger) <= REACH ? nearest : finger
}
