import type { ClassDataModule, DayModule } from '../../desktop/shared/class-data-modules'
import type { Outcome } from '../../desktop/shared/outcome'
import type { Fields } from '../../desktop/shared/read'
import type { ClassDataEnvelope, ClientClassDataChange } from './class-data'

/** `read` asks nobody, `ensure` asks the server for what it has not told yet, `refresh` asks it again. */
export type ReadMode = 'read' | 'ensure' | 'refresh'

type ClassId = string | number

export type ClassScheduleReadResult = {
  classId: string
  courses: ClassDataEnvelope | null
  periods: ClassDataEnvelope | null
  stale: boolean
  cachedAt: number | null
}

/** The module's envelope, with where it comes from. Without one `data` is null and `message` says so. */
export type ClassToolReadResult = {
  success: boolean
  classId: string
  module: string
  stale: boolean
  cachedAt: number | null
  data?: unknown
  message?: unknown
  [field: string]: unknown
}

/** A module's content without its envelope. The modules of today bring all fields of their `ClassDaySnapshot`. */
export type LocalClassDataResult = Outcome<{
  module: string
  classId: string
  data: unknown
  cachedAt?: number
  stale?: boolean
  [field: string]: unknown
}>

declare module '../../desktop/shared/channels' {
  interface Requests {
    'read-client-class-data': (wanted: { module: ClassDataModule; classId?: ClassId; mode?: 'read' | 'ensure' }) => ClassDataEnvelope
    'read-class-schedule': (wanted: { classId: ClassId; mode?: ReadMode }) => ClassScheduleReadResult
    'read-class-tool-data': (wanted: { module: ClassDataModule; classId: ClassId; mode?: ReadMode }) => ClassToolReadResult
    'get-local-class-data': (wanted: { module: ClassDataModule; classId?: ClassId }) => LocalClassDataResult
    /** Has the school send today's attendance and duty again; both unless `modules` says which. */
    'request-class-data-sync': (wanted?: {
      modules?: DayModule[]
    }) => Outcome<{ classId?: unknown; modules?: unknown; updatedAt?: unknown }>
  }

  interface Messages {
    /** What the welcome page shows, for whoever looks after the PC. */
    'v3-home-render-status': (status: {
      classId: ClassId
      day: string
      coursesReady: boolean
      courseRows: number
      dutyNames: number
    }) => void
  }

  interface Pushes {
    'client-class-data-updated': (change: ClientClassDataChange) => void
    /** A module that the school sent: a `ClassDaySnapshot`, or the frame as it came. */
    'class-data-snapshot': (snapshot: Fields) => void
    /** The school's word that something changed, with its class and scopes in one spelling. */
    'class-data-updated': (change: Fields & { classId?: string; scopes: string[] }) => void
    /** Midnight has passed, or the clock was set: what was today is not any more. */
    'class-day-changed': () => void
  }
}
