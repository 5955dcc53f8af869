import type { Frame } from './gateway'
import { patienceMs } from './patience'

export interface ReceivedRequest {
  at: number
  method: string
  path: string
  query: Record<string, string>
  headers: Record<string, unknown>
  body: unknown
  /** The status of the reply; absent while the request still waits for it. */
  status?: number
}

export interface ReceivedFrame {
  at: number
  /** Counts the gateway's connections from 1. */
  connection: number
  /** The sending device; empty before its identity was accepted. */
  deviceUid: string
  frame: Frame
}

// A school may run all day beside its client.
const KEPT = 20_000

/** All that came in, oldest first. */
export function createReceived(now: () => number) {
  const received = {
    requests: [] as ReceivedRequest[],
    frames: [] as ReceivedFrame[],
  }
  const watchers = new Set<() => void>()

  function changed() {
    for (const watcher of [...watchers]) watcher()
  }

  return {
    received,
    changed,
    /** Adds something that came in to a list of such things, with its time. */
    keep<Item extends { at: number }>(list: Item[], item: Omit<Item, 'at'>) {
      const entry = { at: now(), ...item } as Item
      list.push(entry)
      if (list.length > KEPT) list.splice(0, KEPT / 10)
      changed()
      return entry
    },
    /** Calls `run` whenever anything has changed, until the returned function is called. */
    watch(run: () => void) {
      watchers.add(run)
      return () => watchers.delete(run)
    },
    /** What `find` finds, as soon as it finds something. */
    waitFor<Found>(find: () => Found, what = String(find), timeoutMs = patienceMs) {
      return new Promise<NonNullable<Found>>((resolve, reject) => {
        const timer = setTimeout(() => end(() => reject(new Error(`The school waited ${timeoutMs} ms in vain for ${what}`))), timeoutMs)
        watchers.add(look)
        look()

        function look() {
          let found: Found
          try {
            found = find()
          } catch (error) {
            return end(() => reject(error))
          }
          if (found) end(() => resolve(found as NonNullable<Found>))
        }
        function end(settle: () => void) {
          clearTimeout(timer)
          watchers.delete(look)
          settle()
        }
      })
    },
  }
}
