import type { SeatFixture, SeatPodium } from '../../class-data/shared/seat-grid-layout'
import type { ModuleId } from '../../display-settings/shared/desktop-modules'
import type { DynamicDesktopSettings } from '../../display-settings/shared/desktop-settings'
import type { Countdown } from '../../widgets/shared/countdown'
import type { ModuleState } from './desktop-layout'
import type { WallpaperData } from './wallpaper-data'

/** All that the wallpaper shows, at one moment. Without a login only `preferences`, `date` and perhaps a countdown are in it. */
export type DynamicDesktopSnapshot = {
  authenticated: boolean
  preferences: DynamicDesktopSettings
  /** `2026-09-01`. */
  date: string
  data: Partial<WallpaperData>
  classId?: string
  schoolName?: string
  className?: string
  moduleStates?: Partial<Record<ModuleId, ModuleState>>
  /** When this changes, the picture behind the cards has to be read again. */
  backgroundRevision?: string
  /** The class data that is out of date or was never there. */
  unavailable?: string[]
  cachedAt?: number
}

export type WallpaperNotice = {
  kind: 'todo' | 'notice'
  title: string
  content: string
  source: string
  time?: string
  timeLabel?: string
  publisher?: string
  createdAt?: string
}

export type WallpaperAbsence = {
  name: string
  attendanceUnit: string
  durationMinutes: number
  periodCount: number
  period: string
  durationLabel?: string
}

export type WallpaperCountdown = Countdown

/** The class as it sits. */
export type SeatChart = {
  rows: number
  cols: number
  /** The columns with an aisle at their right. */
  aisles: number[]
  podium: SeatPodium | null
  podiumBottom: boolean
  seats: { row: number; col: number; name: string; number: string }[]
  fixtures?: SeatFixture[]
}

/** What waits for the class. Without a class only the empty `counts`. */
export type WallpaperHeaderNotifications = {
  counts: Partial<Record<NotificationKind, number>>
  /** Names class and school: marks of read messages are kept under it. */
  scope?: string
  /** For each kind, a key that changes whenever something else is counted. */
  keys?: Record<NotificationKind, string>
  update?: { version: string; downloaded: boolean } | null
  /** A teacher is ringing. */
  incomingCall?: { id: string; expiresAt: number } | null
}
export type NotificationKind = 'todos' | 'school' | 'class' | 'missedCalls'

/** What Windows itself shows on the desktop. */
export type DesktopBackground = {
  /** As a data URL. */
  image: string | null
  color?: string
  /** 0 centred, 1 tiled, 2 stretched, 3 fitted, 4 filled, 5 across all screens. */
  position?: number
  monitorId?: string
}
