import type { Frame, OnlineDevice } from './gateway'
import type { Hosts } from './hosts'
import type { Call, Reply, Routes } from './http'
import type { createReceived } from './received'
import type { SchoolClass } from './sample'

/** What each feature lets tests and the teacher's desk do, under the feature's name. Each adds itself: see README.md. */
// biome-ignore lint/suspicious/noEmptyInterface: features fill it
export interface Features {}

/** Where it is left out, 三年级二班 is meant, the class of most tests. */
export type ClassId = string | number

export type ClassCall = Call & { classId: number }

/** What the school keeps sending whole, so that nobody needs to ask. */
export interface Snapshot {
  data: object
  /** The present time where it is left out. */
  updatedAt?: number
}

/** What the features of the school stand on, each other included. */
export interface Ground extends Features, Pick<ReturnType<typeof createReceived>, 'received' | 'keep' | 'waitFor' | 'changed'> {
  now(): number
  /** Rises with every call, and over restarts too: the order of everything the school says. */
  next(): number
  /** The server's address. */
  origin(): string
  /** The machines that the school runs on. */
  hosts: Pick<Hosts, 'states' | 'start' | 'stop'>

  classes: SchoolClass[]
  findClass(classId?: ClassId): SchoolClass
  /** Keeps something for each class. Returns the function that finds it. */
  byClass<Kept>(create: (schoolClass: SchoolClass) => Kept): (classId?: ClassId) => Kept
  /** Whether a credential may act for the class. Routes of classes have asked already. */
  mayUse(token: string, classId: ClassId): boolean

  /**
   * Routes of one class. Who asks must hold its credentials; anybody else is refused before the feature hears of it. The
   * class is named by `:classId` in the path, in the query or in the body, or else by the credentials alone. A list is
   * sent page by page when the query wants that.
   */
  routes(routes: Record<string, (call: ClassCall) => Reply | Promise<Reply>>): void
  /** Routes that need no credentials, or look after them by themselves. */
  openRoutes(routes: Routes): void

  /** What to do with frames from a classroom's PC, by their type. A returned frame is the answer. */
  hear(frames: Record<string, (frame: Frame, device: OnlineDevice) => Frame | undefined>): void
  /** Sends a frame to the PCs of a class, which it names by itself; says to how many. */
  push(frame: Frame, classId?: ClassId): number
  /** Tells the class which of its data have changed, for it to ask again. */
  announce(scopes: string[], classId?: ClassId, beside?: object): void
  /** Data that a class is sent when it connects, and whenever it asks for them. */
  snapshots(modules: Record<string, (classId: number) => Snapshot>): void
  /** Sends such data at once, since they changed. */
  pushSnapshot(module: string, classId?: ClassId): void

  /** Variables by which the client beside this school finds what the feature plays for it. Read once the school is open. */
  environment(variables: () => Record<string, string>): void

  online(): OnlineDevice[]
  /** Whether the class is at another PC. */
  otherOnline(classId: string, deviceUid: string): boolean
}
