// Every page has this without asking for it. Children press twice, and the second press lands on whatever the first one
// has brought under the finger: 连接 has become 断开, the next question is there. Such a place takes none for a moment.
// A press elsewhere always counts, and so does a second one on a button that still does the same: a key, plus, minus.

export const REST_MS = 700
/** As far as a finger strays between two presses that are meant as one, in CSS pixels. */
const STRAY = 30
/** What a press changes may come late: a device has to be reached, the school has to answer. */
const ANSWER_MS = 5000

const BUTTONS = 'button, a, summary, label, input, [role=button], [role=switch], [role=checkbox], [role=option], [role=menuitem]'
/** Fields that are typed into or choose from a list: a second press on them does no harm. */
const TYPED = 'input:not([type=checkbox], [type=radio], [type=file], [type=submit]), textarea, select'
/** The main button of a view moves on, also where its words stay, as on 下一题. Others that do so say `data-moves-on`. */
const MOVES_ON = '.button:not(.soft, .quiet), [data-moves-on]'
/** After a press the next row may stand under the finger, with the same button for somebody else. */
const ROWS = 'li, tr'
/** A row begins with the name of whom or what it is about. */
const NAME_LENGTH = 8
const STATES = ['aria-pressed', 'aria-checked', 'aria-expanded', 'aria-label', 'title', 'value']

interface Point {
  clientX: number
  clientY: number
}
interface Press extends Point {
  button: Element | undefined
  box: DOMRect | undefined
  meaning: string
}

/** Under way: the finger is down. */
let begun: Press | undefined
/** The last one that counted, as long as it may still change what is under the finger. */
let last: Press | undefined
let resting: { press: Press; button: Element | undefined } | undefined
let frame = 0
let watchTimer = 0
let restTimer = 0

const changes = new MutationObserver(() => {
  frame ||= requestAnimationFrame(look)
})

function watch(press: Press): void {
  last = press
  changes.observe(document, {
    subtree: true,
    childList: true,
    characterData: true,
    attributeFilter: ['class', 'hidden', 'open', 'disabled', ...STATES],
  })
  clearTimeout(watchTimer)
  watchTimer = window.setTimeout(stopWatching, ANSWER_MS)
  // A box that is ticked changes without a trace in the document.
  frame ||= requestAnimationFrame(look)
}

function stopWatching(): void {
  last = undefined
  changes.disconnect()
}

/** Whether the last press has changed what is under the finger. */
function look(): void {
  cancelAnimationFrame(frame)
  frame = 0
  if (!last) return
  // `elementFromPoint` does not find a resting button.
  resting?.button?.removeAttribute('data-resting')
  const button = buttonOf(document.elementFromPoint(last.clientX, last.clientY))
  resting?.button?.setAttribute('data-resting', '')
  // A disabled button takes no press now; what it turns into counts.
  if (button && fieldOf(button).matches(':disabled')) return
  const meaning = meaningOf(button)
  if (meaning === last.meaning) return
  last = { ...last, meaning }
  rest(last, button)
}

function rest(press: Press, button: Element | undefined): void {
  endRest()
  resting = { press, button }
  button?.setAttribute('data-resting', '')
  restTimer = window.setTimeout(endRest, REST_MS)
}

function endRest(): void {
  clearTimeout(restTimer)
  resting?.button?.removeAttribute('data-resting')
  resting = undefined
}

/** The next press counts, wherever it is. */
export function forgetPress(): void {
  stopWatching()
  endRest()
}

/** What a press there is for; a field with its words is one. */
function buttonOf(target: EventTarget | null): Element | undefined {
  const found = target instanceof Element ? target.closest(BUTTONS) : null
  const whole = found?.closest('label') ?? found
  return !whole || fieldOf(whole).matches(TYPED) ? undefined : whole
}

const fieldOf = (button: Element): Element => (button instanceof HTMLLabelElement && button.control) || button

/** What a press on it does, as far as people can see. Numbers only count on, as on a tile with points, but in names. */
function meaningOf(button: Element | undefined): string {
  if (!button) return ''
  const field = fieldOf(button)
  const isTicked = field instanceof HTMLInputElement && field.type === 'checkbox' && field.checked
  const states = STATES.map((name) => button.getAttribute(name))
  const row = button.closest(ROWS)?.textContent?.trim() ?? ''
  const isUnfolded = button.closest('details')?.open
  const words = [button.localName, isTicked, isUnfolded, ...states, button.innerHTML, row].join('|').replace(/\d+/g, '')
  return row.slice(0, NAME_LENGTH) + words
}

const isIn = ({ left, right, top, bottom }: DOMRect, { clientX, clientY }: Point) =>
  clientX >= left && clientX <= right && clientY >= top && clientY <= bottom

const isSamePlace = (press: Press, point: Point) =>
  Math.hypot(point.clientX - press.clientX, point.clientY - press.clientY) <= STRAY && (!press.box || isIn(press.box, point))

const isResting = (point: Point) =>
  resting && (isSamePlace(resting.press, point) || (resting.button && isIn(resting.button.getBoundingClientRect(), point)))

/** Who has pressed or dragged elsewhere means the next press. */
function follow(event: PointerEvent): void {
  const before = last ?? resting?.press
  if (before && !isSamePlace(before, event) && !isResting(event)) forgetPress()
}

// Workers share this with the pages, and have no screen.
if (typeof document !== 'undefined') {
  const early = { capture: true, passive: true }
  window.addEventListener(
    'pointerdown',
    (event) => {
      follow(event)
      look()
      const button = buttonOf(event.target)
      const { clientX, clientY } = event
      begun = { clientX, clientY, button, box: button?.getBoundingClientRect(), meaning: meaningOf(button) }
      // A menu that closes by a press beside it would take this for one.
      if (isResting(event)) event.stopImmediatePropagation()
    },
    early,
  )
  window.addEventListener(
    'pointerup',
    (event) => {
      follow(event)
      // A slow PC may not have drawn since the finger went down. At the click a box to tick has changed by this press itself.
      look()
    },
    early,
  )
  window.addEventListener('pointercancel', forgetPress, early)
  window.addEventListener('wheel', forgetPress, early)
  window.addEventListener(
    'click',
    (event) => {
      const press = begun
      begun = undefined
      // Keys have no place; and a label's press reaches its field as one more event.
      if (!press || !event.isTrusted || !event.detail) return
      if (isResting(event)) {
        event.preventDefault()
        event.stopImmediatePropagation()
        return
      }
      watch(press)
      if (press.button?.matches(MOVES_ON)) rest(press, press.button)
    },
    { capture: true },
  )
}
