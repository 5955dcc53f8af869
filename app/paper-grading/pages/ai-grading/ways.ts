import type { CollectionMethod } from '../../shared/collection'
import { byCode } from './by-code'
import { byNumber } from './by-number'
import { bySeat } from './by-seat'
import { methodNow } from './choices'
import type { Way } from './way'

export const ways: Readonly<Record<CollectionMethod, Way>> = { qr: byCode, seat: bySeat, paper: byNumber }
export const wayNow = () => ways[methodNow()]
