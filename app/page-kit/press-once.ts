// Every page has this without asking for it. Children press twice, and the second press lands on whatever the first one
// has brought under the finger: 连接 has become 断开, the next question is there. Such a place takes no press for a moment.
// A press elsewhere always counts, and so does a second one on a button that still does the same: a key, plus, minus.

export const REST_MS = 700
/** As far as a finger strays between two presses that are meant as one, in CSS pixels. */
const STRAY = 30
/** What a press changes may come late: a device has to be reached, the school has to answer. */
const ANSWER_MS = 5000
/**
 * How often the place that was pressed is looked at: what moves, as a dialog that rises into its place, leaves no trace
 * in the document.
 */
const LOOK_MS = 200
/** A finger that comes down in a gap presses the button nearest to it, up to 16 pixels away. */
const REACH = 16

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

/** The press that is under way: the finger is down. */
let begun: { press: Press; time: number; isTaken: boolean } | undefined
/** The last press that counted, as long as it may still change what is under the finger. */
let last: Press | undefined
/**
 * Where no press counts that is made before `until`. On a busy PC both presses and timers are late, so a press goes by its
 * own time.
 */
let resting: { press: Press; button: Element | undefined; until: number } | undefined
let windowRestsUntil = 0
let frame = 0
let watchedUntil = 0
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
  watchedUntil = performance.now() + ANSWER_MS
  clearInterval(watchTimer)
  watchTimer = window.setInterval(() => (performance.now() < watchedUntil ? look() : stopWatching()), LOOK_MS)
  // A box that is ticked changes without a trace in the document.
  frame ||= requestAnimationFrame(look)
}

function stopWatching(): void {
  last = undefined
  clearInterval(watchTimer)
  changes.disconnect()
}

/** Whether the last press has changed what is under the finger. */
function look(): void {
  cancelAnimationFrame(frame)
  frame = 0
  if (!last) return
  const button = buttonOf(document.elementFromPoint(last.clientX, last.clientY))
  // A disabled button takes no press now; what it turns into counts.
  if (button && fieldOf(button).matches(':disabled')) return
  const meaning = meaningOf(button)
  if (meaning === last.meaning) return
  last = { ...last, meaning }
  rest(last, button)
}

function rest(press: Press, button: Element | undefined): void {
  endRest()
  resting = { press, button, until: performance.now() + REST_MS }
  button?.setAttribute('data-resting', '')
  restTimer = window.setTimeout(() => button?.removeAttribute('data-resting'), REST_MS)
}

function endRest(): void {
  clearTimeout(restTimer)
  resting?.button?.removeAttribute('data-resting')
  resting = undefined
}

/** Lets the next press count, wherever it is. */
function forgetPress(): void {
  stopWatching()
  endRest()
}

/** Lets the whole window take no press and no key for a moment. */
export function restWindow(): void {
  // Else the place that was pressed would rest once more, after the window.
  forgetPress()
  windowRestsUntil = performance.now() + REST_MS
}

/** The button that a press is for. A field and its label count as one button. */
function buttonOf(target: EventTarget | null): Element | undefined {
  const found = target instanceof Element ? target.closest(BUTTONS) : null
  const whole = found?.closest('label') ?? found
  return !whole || fieldOf(whole).matches(TYPED) ? undefined : whole
}

const fieldOf = (button: Element): Element => (button instanceof HTMLLabelElement && button.control) || button

/**
 * What a press on a button does, as far as people can see. Numbers are left out, since they often only count on, as on a
 * tile with points; those in a row's name stay.
 */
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

const distance = (one: Point, other: Point) => Math.hypot(one.clientX - other.clientX, one.clientY - other.clientY)

/** Where a press lands, which is beside the finger when this came down in a gap. */
function placeOf({ target, clientX, clientY }: MouseEvent): Point {
  const finger = { clientX, clientY }
  const box = buttonOf(target)?.getBoundingClientRect()
  if (!box) return finger
  const inside = (at: number, from: number, to: number) => Math.max(from + 1, Math.min(at, to - 1))
  const nearest = { clientX: inside(clientX, box.left, box.right), clientY: inside(clientY, box.top, box.bottom) }
  return distance(nearest, finger) <= REACH ? nearest : finger
}

const isSamePlace = (press: Press, place: Point) => distance(press, place) <= STRAY && (!press.box || isIn(press.box, place))

function isResting(place: Point, time: number): boolean {
  if (time < windowRestsUntil) return true
  if (!resting || time >= resting.until) return false
  const { press, button } = resting
  return isSamePlace(press, place) || (!!button && isIn(button.getBoundingClientRect(), place))
}

/** Whoever has pressed or dragged elsewhere since the last press means the next one, so it counts. */
function follow(place: Point, time: number): void {
  const before = last ?? resting?.press
  if (before && !isSamePlace(before, place) && !isResting(place, time)) forgetPress()
}

function swallow(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}

// Workers share this with the pages, and have no screen.
if (typeof document !== 'undefined') {
  const early = { capture: true, passive: true }
  window.addEventListener(
    'pointerdown',
    (event) => {
      const { target, timeStamp: time } = event
      const place = placeOf(event)
      follow(place, time)
      look()
      const button = buttonOf(target)
      const press = { ...place, button, box: button?.getBoundingClientRect(), meaning: meaningOf(button) }
      begun = { press, time, isTaken: isResting(place, time) }
      // A menu that closes by a press beside it would take this for one.
      if (begun.isTaken) event.stopImmediatePropagation()
    },
    early,
  )
  window.addEventListener(
    'pointerup',
    (event) => {
      follow(placeOf(event), event.timeStamp)
      // A slow PC may not have drawn since the finger went down. At the click a box to tick has changed by this press itself.
      look()
    },
    early,
  )
  window.addEventListener('pointercancel', forgetPress, early)
  window.addEventListener('wheel', forgetPress, early)
  // Without this, a list would open, and a field would take the keys.
  window.addEventListener('mousedown', (event) => begun?.isTaken && swallow(event), { capture: true })
  window.addEventListener(
    'click',
    (event) => {
      const now = begun
      begun = undefined
      // Keys have no place; and a label's press reaches its field as one more event.
      if (!now || !event.isTrusted || !event.detail) return
      const { press, time, isTaken } = now
      if (isTaken || isResting(placeOf(event), time)) return swallow(event)
      watch(press)
      if (press.button?.matches(MOVES_ON)) rest(press, press.button)
    },
    { capture: true },
  )
  window.addEventListener('keydown', (event) => event.timeStamp < windowRestsUntil && swallow(event), { capture: true })
}
