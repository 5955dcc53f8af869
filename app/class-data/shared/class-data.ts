import type { ClassDataModule, DayModule } from '../../desktop/shared/class-data-modules'
import type { Fields } from '../../desktop/shared/read'

/** The credentials of a login that open the class's data, best first. */
export const CLASS_CREDENTIALS = ['sessionToken', 'token', 'accessToken', 'jwt', 'classToken'] as const

/** A module as the server gave it, usually {success, data, message}. `rows` takes the rows out. */
export type ClassDataEnvelope = Fields

/** `stale`: the school has not confirmed it since the start, the last failure or the last change. `at`: when it was stored. */
export type ClassDataSnapshot = { data: ClassDataEnvelope | null; stale: boolean; at?: number }

/** Which modules changed, and whose they are. */
export type ClientClassDataChange = { classId: string; keys: ClassDataModule[] }

/** The class's attendance or duty of one day. */
export type ClassDaySnapshot = {
  type: 'class.data.snapshot'
  module: DayModule
  classId: string
  /** Orders the snapshots of one date. */
  version: number
  data: Fields
  scopes: string[]
  /** The first one of a connection. */
  initial: boolean
  reason: string
  /** The id of the request that the snapshot answers. */
  clientRequestId: string
  updatedAt: string
}

/** How the seats of a class are arranged, and who sits where. */
export type SeatLayoutData = { layout: Fields; seats: readonly unknown[]; [field: string]: unknown }
