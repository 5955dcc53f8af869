// What is known of a finger, and the clicks for those that the browser makes none for.

import { buttonOf, distance, fieldOf, meaningOf, placeOf } from './press-meaning'
import { begin, counts, type Press } from './resting-places'
import { hearWindow, isHost, postTo } from './window-messages'

/** A finger that moves further than this drags or scrolls, as the browser has it too. */
const TREMBLE = 15
/** What touches the board over more than this is a sleeve or the side of a hand, and so is what lies there for longer. */
const WIDEST = 100
const LONGEST_MS = 4000
/** The browser makes a menu of a press that takes so long. */
const FIRM_MS = 450
/** A list that glides moves at least so often. */
const GLIDE_MS = 100

type Finger = Pick<Touch, 'identifier' | 'target' | 'clientX' | 'clientY'>

/** The presses of all fingers that are down, by the numbers that the browser gives them. */
const fingers = new Map<number, Press>()
/** More than one has been down since the board was last untouched. */
let isCrowded = false
/** Where a finger has dragged since the last one came down. */
let dragged: Node | null = null
/** What has scrolled by that, and when. A finger that stops a gliding list presses nothing in it; other texts move by themselves. */
let scrolled: { list: Node; time: number } | undefined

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

export function followFingers(): void {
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

export function followFingersOfHost(): void {
  hearWindow(isHost, 'finger', ({ isDown, ...place }) => {
    const finger: Finger = { ...place, target: document.elementFromPoint(place.clientX, place.clientY) }
    if (isDown) return beginTouch(finger, performance.now())
    tellFrame(finger, false)
    const press = fingers.get(finger.identifier)
    if (press) click(press, true)
  })
}
