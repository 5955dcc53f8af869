// Where a press has changed what stands under the finger, no press counts for a moment.

import { buttonOf, distance, fieldOf, MOVES_ON, meaningOf, type Point, placeOf, STATES } from './press-meaning'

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

export interface Press extends Point {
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
export function look(): void {
  cancelAnimationFrame(frame)
  frame = 0
  const now = performance.now()
  forget(({ until, restsUntil }) => now >= Math.max(until, restsUntil))
  for (const press of watched) {
    const found = document.elementFromPoint(press.clientX, press.clientY)
    const button = buttonOf(found)
    // A disabled button takes no press now; what it turns into counts.
    if (button && fieldOf(button).matches(':disabled')) continue
    const meaning = meaningOf(button)
    if (meaning === press.meaning) continue
    press.meaning = meaning
    // All around is new as well, so a finger that strays from the button means no other one.
    if (found?.closest('dialog') !== press.button?.closest('dialog')) press.box = undefined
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
export function restWindow(milliseconds: number): void {
  // Else the place that was pressed would rest once more, after the window.
  forget(() => true)
  windowRestsUntil = performance.now() + milliseconds
}

export const windowRestsAt = (time: number) => time < windowRestsUntil

const isIn = ({ left, right, top, bottom }: DOMRect, { clientX, clientY }: Point) =>
  clientX >= left && clientX <= right && clientY >= top && clientY <= bottom

const isSamePlace = (press: Press, place: Point) => distance(press, place) <= STRAY && (!press.box || isIn(press.box, place))

const isResting = (place: Point, time: number) =>
  windowRestsAt(time) ||
  watched.some(
    (press) =>
      time < press.restsUntil && (isSamePlace(press, place) || (!!press.brought && isIn(press.brought.getBoundingClientRect(), place))),
  )

/** Whoever has pressed or dragged elsewhere since a press means the next one, so it counts. */
export function follow(place: Point, time: number): void {
  if (!isResting(place, time)) forget((press) => !press.isShared && !isSamePlace(press, place))
}
export const followScrolling = () => forget((press) => !press.isShared)

export function begin(event: Parameters<typeof placeOf>[0], time: number): Press {
  const place = placeOf(event)
  follow(place, time)
  look()
  const button = buttonOf(event.target)
  const isTaken = isResting(place, time)
  return { ...place, button, box: button?.getBoundingClientRect(), meaning: meaningOf(button), time, isTaken }
}

/** Whether a press counts that has ended at this place. From then on it is watched. */
export function counts(press: Press, place: Point, isShared = false): boolean {
  if (press.isTaken || isResting(place, press.time)) return false
  watch(press, isShared)
  return true
}
