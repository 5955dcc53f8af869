import type { Fields } from '../../desktop/shared/read'

/** The credentials of a login that open the class's data, best first. */
export const CLASS_CREDENTIALS = ['sessionToken', 'token', 'accessToken', 'jwt', 'classToken'] as const

/** Read from the school's server when somebody needs them. */
export const FETCHED_MODULES = [
  'courses',
  'periods',
  'homework',
  'studentHomework',
  'todos',
  'broadcasts',
  'praise',
  'safety',
  'teacherMessage',
  'cadres',
  'students',
  'weeklyDuty',
  'dutyDisplayConfig',
  'checkins',
] as const

/** Sent by the school, each as a whole; only the seats can also be asked for. */
export const PASSIVE_MODULES = ['seatLayout', 'studentGroups', 'dailyCatalog', 'ranking', 'schoolRanking'] as const

/** What holds for today only. The school sends these modules, too. */
export const DAY_MODULES = ['attendanceToday', 'dutyToday'] as const

export type FetchedModule = (typeof FETCHED_MODULES)[number]
export type PassiveModule = (typeof PASSIVE_MODULES)[number]
export type DayModule = (typeof DAY_MODULES)[number]
export type ClassDataModule = FetchedModule | PassiveModule | DayModule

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
