import { EventEmitter } from 'node:events'
import { refuseUnknown } from '../unknown-members'

export { refuseUnknown }

/**
 * What the shell offers of one of Electron's types, held against Electron's own declaration.
 * Listeners are left to the caller's types; members named in `Apart` give shell objects where Electron has its own.
 */
export type Offered<Ours, Theirs, Apart extends string = never> = Pick<
  Theirs,
  Exclude<keyof Ours & keyof Theirs, keyof EventEmitter | Apart>
>

/** Throws when the client listens to an event that never happens here. */
export function refuseUnknownEvents(name: string, emitter: EventEmitter, events: string[]) {
  const known = new Set<string | symbol>(['newListener', ...events])
  emitter.on('newListener', (event) => {
    if (!known.has(event)) throw new Error(`browser-shell has no event ${String(event)} of ${name}`)
  })
}

/** Set on a window or page once it is destroyed. */
export const gone = Symbol('gone')

/** What a window or page still answers when it is gone. */
const survives = new Set(['id', 'isDestroyed', ...Object.getOwnPropertyNames(EventEmitter.prototype)])

/** An Electron object that has events. */
export class ShellObject extends EventEmitter {
  [gone] = false
  constructor(name: string, events: string[]) {
    super()
    refuseUnknownEvents(name, this, events)
    // biome-ignore lint/correctness/noConstructorReturn: the guard has to stand before whoever uses the object.
    return refuseUnknown(name, this, (member) => {
      if (this[gone] && !survives.has(member) && !member.startsWith('_')) throw new TypeError('Object has been destroyed')
    })
  }
}

export interface Cancellable {
  defaultPrevented: boolean
  preventDefault(): void
}

export function cancellable<Fields extends object>(fields: Fields = {} as Fields): Cancellable & Fields {
  return {
    ...fields,
    defaultPrevented: false,
    preventDefault() {
      this.defaultPrevented = true
    },
  }
}

/** Electron takes no fractions, and no negative zero, which a product or a rounding leaves behind. */
export function whole<Lengths extends object>(lengths: Lengths): Lengths {
  for (const [name, value] of Object.entries(lengths)) {
    if (Number.isInteger(value) && !Object.is(value, -0)) continue
    throw new TypeError(`Error processing argument: ${name} is ${Object.is(value, -0) ? '-0' : value}`)
  }
  return lengths
}
