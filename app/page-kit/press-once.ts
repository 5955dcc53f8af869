// Every page has this without asking for it. Children press twice, and the second press lands on whatever the first one
// has brought under the finger: 连接 has become 断开, the next question is there. Such a place takes no press for a moment.
// A press elsewhere always counts, and so does a second one on a button that still does the same: a key, plus, minus.
//
// Each finger has a press of its own. The browser clicks only for one that is alone on the board and soon gone: not for two pupils
// who press at once, nor while a sleeve lies there, nor for somebody who presses firmly. These presses are clicked here.

import { hearWindow, isHost, postTo } from './window-messages'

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
/** A finger that moves further than this drags or scrolls, as the browser has it too. */
const TREMBLE = 15
/** What touches the board over more than this is a sleeve or the side of a hand, and so is what lies there for longer. */
const WIDEST = 100
const LONGEST_MS = 4000
/** The browser makes a menu of a press that takes so long. */
const FIRM_MS = 450
/** A list that glides moves at least so often. */
const GLIDE_MS = 100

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
type Finger = Pick<Touch, 'identifier' | 'target' | 'clientX' | 'clientY'>
interface Press extends Point {
  button: Element | undefined
  box: DOMRect | undefined
  meaning: string
  time: number
  /** It was made where no press counts. */
  isTaken: boolean
}
/** A press that counted. Until `until`, it may still change what is under the finger. */
interface Watched extends Press {
  until: number
  /** Somebody else was at the board too, who may be the one that presses elsewhere next. */
  isShared: boolean
  /** What it has brought under the finger takes no press that is made before `restsUntil`. */
  brought?: Element | undefined
  restsUntil: number
  restTimer?: number
}

/** The last press that has begun, of the mouse, a pen or a finger. */
let begun: Press | undefined
/** The presses of all fingers that are down, by the numbers that the browser gives them. */
const fingers = new Map<number, Press>()
/** More than one has been down since the board was last untouched. */
let isCrowded = false
/** Where a finger has dragged since the last one came down. */
let dragged: Node | null = null
/** What has scrolled by that, and when. A finger that stops a gliding list presses nothing in it; other texts move by themselves. */
let scrolled: { list: Node; time: number } | undefined
let watched: Watched[] = []
let windowRestsUntil = 0
let frame = 0
let watchTimer = 0

const changes = new MutationObserver(() => {
  frame ||= requestAnimationFrame(look)
})

function watch(press: Press, isShared: boolean): void {
  forget((other) => isSamePlace(other, press))
  const now: Watched = { ...press, isShared, until: performance.now() + ANSWER_MS, restsUntil: 0 }
  watched.push(now)
  changes.observe(document, {
    subtree: true,
    childList: true,
    characterData: true,
    attributeFilter: ['class', 'hidden', 'open', 'disabled', ...STATES],
  })
  clearInterval(watchTimer)
  watchTimer = window.setInterval(look, LOOK_MS)
  // A box that is ticked changes without a trace in the document.
  frame ||= requestAnimationFrame(look)
  if (press.button?.matches(MOVES_ON)) rest(now, press.button)
}

/** Whether presses have changed what is under the finger. */
function look(): void {
  cancelAnimationFrame(frame)
  frame = 0
  const now = performance.now()
  forget(({ until, restsUntil }) => now >= Math.max(until, restsUntil))
  for (const press of watched) {
    const button = buttonOf(document.elementFromPoint(press.clientX, press.clientY))
    // A disabled button takes no press now; what it turns into counts.
    if (button && fieldOf(button).matches(':disabled')) continue
    const meaning = meaningOf(button)
    if (meaning === press.meaning) continue
    press.meaning = meaning
    rest(press, button)
  }
}

/** On a busy PC both presses and timers are late, so a press goes by its own time, not by this timer. */
function rest(press: Watched, button: Element | undefined): void {
  endRest(press)
  press.brought = button
  press.restsUntil = performance.now() + REST_MS
  button?.setAttribute('data-resting', '')
  press.restTimer = window.setTimeout(endRest, REST_MS, press)
}

function endRest({ brought, restTimer }: Watched): void {
  clearTimeout(restTimer)
  brought?.removeAttribute('data-resting')
}

/** Lets the next press count where these were made. */
function forget(isOver: (press: Watched) => boolean): void {
  watched = watched.filter((press) => {
    if (!isOver(press)) return true
    endRest(press)
    return false
  })
  if (watched.length) return
  clearInterval(watchTimer)
  changes.disconnect()
}

/** Lets the whole window take no press and no key for a moment. */
export function restWindow(): void {
  // Else the place that was pressed would rest once more, after the window.
  forget(() => true)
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
function placeOf({ target, clientX, clientY }: MouseEvent | Finger): Point {
  const finger = { clientX, clientY }
  const box = buttonOf(target)?.getBoundingClientRect()
  if (!box) return finger
  const inside = (at: number, from: number, to: number) => Math.max(from + 1, Math.min(at, to - 1))
  const nearest = { clientX: inside(clientX, box.left, box.right), clientY: inside(clientY, box.top, box.bottom) }
  return distance(nearest, finger) <= REACH ? nearest : finger
}

const isSamePlace = (press: Press, place: Point) => distance(press, place) <= STRAY && (!press.box || isIn(press.box, place))

const isResting = (place: Point, time: number) =>
  time < windowRestsUntil ||
  watched.some(
    (press) =>
      time < press.restsUntil && (isSamePlace(press, place) || (!!press.brought && isIn(press.brought.getBoundingClientRect(), place))),
  )

/** Whoever has pressed or dragged elsewhere since a press means the next one, so it counts. */
function follow(place: Point, time: number): void {
  if (!isResting(place, time)) forget((press) => !press.isShared && !isSamePlace(press, place))
}
const followScrolling = () => forget((press) => !press.isShared)

function begin(event: MouseEvent | Finger, time: number): Press {
  const place = placeOf(event)
  follow(place, time)
  look()
  const button = buttonOf(event.target)
  const isTaken = isResting(place, time)
  return { ...place, button, box: button?.getBoundingClientRect(), meaning: meaningOf(button), time, isTaken }
}

/** Whether a press counts that has ended at this place. From then on it is watched. */
function counts(press: Press, place: Point, isShared = false): boolean {
  if (press.isTaken || isResting(place, press.time)) return false
  watch(press, isShared)
  return true
}

function swallow(event: Event): void {
  event.preventDefault()
  event.stopImmediatePropagation()
}

const isFinger = ({ radiusX, radiusY }: Touch) => 2 * Math.max(radiusX, radiusY) <= WIDEST

const stopsGliding = ({ target }: Finger, time: number) =>
  !!scrolled && time - scrolled.time < GLIDE_MS && scrolled.list.contains(target as Node)

function beginTouch(finger: Finger, time: number): void {
  const press = begin(finger, time)
  fingers.set(finger.identifier, { ...press, isTaken: press.isTaken || stopsGliding(finger, time) })
  tellFrame(finger, true)
}

/** Clicks the button that a finger has pressed, if it still does what it did when the finger came down. */
function click(press: Press, isShared: boolean): void {
  const { button, meaning, clientX, clientY } = press
  if (!button?.isConnected || fieldOf(button).matches(':disabled') || meaningOf(button) !== meaning) return
  if (!counts(press, press, isShared)) return
  const event = { clientX, clientY, detail: 1, view: window, bubbles: true, cancelable: true, composed: true }
  // A field that is left tells what was typed into it, before the button does something with that.
  if (button.dispatchEvent(new MouseEvent('mousedown', event))) (document.activeElement as HTMLElement | null)?.blur()
  button.dispatchEvent(new MouseEvent('click', event))
}

function followMouse(): void {
  const early = { capture: true, passive: true }
  window.addEventListener(
    'pointerdown',
    (event) => {
      begun = begin(event, event.timeStamp)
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
  window.addEventListener('pointercancel', followScrolling, early)
  window.addEventListener('wheel', followScrolling, early)
  // Without this, a list would open, and a field would take the keys.
  window.addEventListener('mousedown', (event) => event.isTrusted && begun?.isTaken && swallow(event), { capture: true })
  window.addEventListener(
    'click',
    (event) => {
      const now = begun
      // Keys have no place; and a label's press reaches its field as one more event.
      if (!now || !event.isTrusted || !event.detail) return
      begun = undefined
      if (!counts(now, placeOf(event))) swallow(event)
    },
    { capture: true },
  )
  window.addEventListener('keydown', (event) => event.timeStamp < windowRestsUntil && swallow(event), { capture: true })
}

function followFingers(): void {
  const early = { capture: true, passive: true }
  window.addEventListener(
    'touchstart',
    ({ touches, changedTouches, timeStamp: time }) => {
      isCrowded = touches.length > 1
      for (const touch of changedTouches) {
        fingers.delete(touch.identifier)
        if (isFinger(touch)) beginTouch(touch, time)
      }
      dragged = null
    },
    early,
  )
  window.addEventListener(
    'touchmove',
    ({ changedTouches }) => {
      for (const touch of changedTouches) {
        const press = fingers.get(touch.identifier)
        if (press && isFinger(touch) && distance(press, placeOf(touch)) <= TREMBLE) continue
        fingers.delete(touch.identifier)
        dragged = touch.target as Node
      }
    },
    early,
  )
  window.addEventListener(
    'scroll',
    ({ target, timeStamp: time }) => {
      const list = target as Node
      if (list.contains(dragged)) scrolled = { list, time }
    },
    early,
  )
  window.addEventListener(
    'touchend',
    (event) => {
      for (const touch of event.changedTouches) {
        const press = fingers.get(touch.identifier)
        fingers.delete(touch.identifier)
        const length = event.timeStamp - (press?.time ?? Number.NEGATIVE_INFINITY)
        if (length < LONGEST_MS) tellFrame(touch, false)
        // The browser also moves the focus, so it clicks wherever it can.
        if (!buttonOf(touch.target) || (length < FIRM_MS && !isCrowded)) continue
        if (event.cancelable) event.preventDefault()
        if (press && length < LONGEST_MS) click(press, isCrowded)
      }
    },
    { capture: true, passive: false },
  )
}

/**
 * As long as a finger stays on a page, the browser tells it alone of all that come, also of those in its frames, whose pages hear of
 * them by this.
 */
function tellFrame({ target, identifier, clientX, clientY }: Finger, isDown: boolean): void {
  if (!(target instanceof HTMLIFrameElement) || !target.contentWindow) return
  const { left, top } = target.getBoundingClientRect()
  postTo(target.contentWindow, 'finger', { identifier, clientX: clientX - left, clientY: clientY - top, isDown })
}

function followFingersOfHost(): void {
  hearWindow(isHost, 'finger', ({ isDown, ...place }) => {
    const finger: Finger = { ...place, target: document.elementFromPoint(place.clientX, place.clientY) }
    if (isDown) return beginTouch(finger, performance.now())
    tellFrame(finger, false)
    const press = fingers.get(finger.identifier)
    if (press) click(press, true)
  })
}

followMouse()
followFingers()
followFingersOfHost()
