// What is known of a finger on the board: whether it presses, drags or scrolls, or is none at all, but a sleeve or the side of a hand.

import { distance, placeOf } from './press-meaning'
import { begin, type Press } from './resting-places'

/** A finger that moves further than this drags or scrolls, as the browser has it too. */
const TREMBLE = 15
/** The browser makes a menu of a press that takes so long. */
const FIRM_MS = 450
/** What lies on the board for longer is no finger. */
const LONGEST_MS = 4000
/** Nor is what is wider than this, and than two fingers of the same board: some boards report each finger as that wide. */
const WIDE = 100
/** A list that glides moves at least so often. */
const GLIDE_MS = 100

export type Finger = Pick<Touch, 'identifier' | 'target' | 'clientX' | 'clientY' | 'radiusX' | 'radiusY'>
interface FingerPress extends Press {
  /** The widest that the board has reported it. */
  width: number
}

/** The presses of all fingers that are down and have not moved away, by the numbers that the browser gives them. */
const fingers = new Map<number, FingerPress>()
/** More than one has been down since the board was last untouched. */
let isCrowded = false
/** The width of the narrowest one that has pressed here. */
let narrowest = Number.POSITIVE_INFINITY
/** Where a finger has dragged since the last one came down. */
let dragged: Node | null = null
/** What has scrolled by that, and when. A finger that stops a gliding list presses nothing in it; other texts move by themselves. */
let scrolled: { list: Node; time: number } | undefined

const widthOf = ({ radiusX, radiusY }: Finger) => 2 * Math.max(radiusX, radiusY)

const stopsGliding = ({ target }: Finger, time: number) =>
  !!scrolled && time - scrolled.time < GLIDE_MS && scrolled.list.contains(target as Node)

export function setDown(finger: Finger, time: number): void {
  const press = begin(finger, time)
  fingers.set(finger.identifier, { ...press, isTaken: press.isTaken || stopsGliding(finger, time), width: widthOf(finger) })
}

/** The press of a finger that leaves the board, unless that has moved away or was none. */
export function lift({ identifier }: Finger, time: number) {
  const press = fingers.get(identifier)
  fingers.delete(identifier)
  if (!press) return undefined
  const length = time - press.time
  /** Short, and alone on the board: that is always a finger, however wide. */
  const isTap = length < FIRM_MS && !isCrowded
  const isSleeve = length > LONGEST_MS || press.width > Math.max(WIDE, 2 * narrowest)
  if (isSleeve && !isTap) return undefined
  narrowest = Math.min(narrowest, press.width)
  return { press, isTap, isShared: isCrowded }
}

export function followFingers(): void {
  const early = { capture: true, passive: true }
  window.addEventListener(
    'touchstart',
    ({ touches, changedTouches, timeStamp }) => {
      isCrowded = touches.length > 1
      for (const touch of changedTouches) setDown(touch, timeStamp)
      dragged = null
    },
    early,
  )
  window.addEventListener(
    'touchmove',
    ({ changedTouches }) => {
      for (const touch of changedTouches) {
        const press = fingers.get(touch.identifier)
        if (press) press.width = Math.max(press.width, widthOf(touch))
        if (press && distance(press, placeOf(touch)) <= TREMBLE) continue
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
}
