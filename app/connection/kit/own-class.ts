import { ask, follow } from '../../page-kit/channels'
import type { OwnClass } from '../shared/own-class-channels'

export type { OwnClass }

/** Tells a page its class: now, and whenever another one is logged in. Framed or in a window of its own, it is the same. */
export const followOwnClass = (hear: (own: OwnClass) => void) => follow(ask('get-own-class'), 'own-class', hear)
