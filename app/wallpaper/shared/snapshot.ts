import type { TodayCourse } from '../../class-data/shared/courses'
import type { MissingHomework, TodayHomework } from '../../class-data/shared/homework'
import type { SeatFixture, SeatPodium } from '../../class-data/shared/seat-grid-layout'
import type { ResolvedSafetyTip } from '../../welcome/shared/welcome-quotes'
import type { Countdown } from '../../widgets/shared/countdown'
import type { ModuleState } from './desktop-layout'
import type { ModuleId } from './desktop-modules'
import type { DynamicDesktopSettings } from './desktop-settings'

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
  /** Another one: the picture behind the cards has to be read again. */
  backgroundRevision?: string
  /** The class data that is out of date or was never there. */
  unavailable?: string[]
  cachedAt?: number
}

/** What belongs to a module that is off is empty. */
export type WallpaperData = {
  seats: SeatChart | null
  headerNotifications: WallpaperHeaderNotifications
  headerCourses: TodayCourse[]
  /** What the class does as one: reading, a timer. Nothing reports any yet. */
  headerActivity: unknown
  /** When the next notice or to-do is over; 0 for never. The next two likewise. */
  noticeRefreshAt: number
  attendanceRefreshAt: number
  teacherMessageRefreshAt: number
  courses: TodayCourse[]
  classPeriods: { start: string; end: string }[]
  /** The question that a teacher has put to the class. */
  questions: unknown
  homework: TodayHomework[]
  missingHomework: MissingHomework[]
  ranking: { rank: number; name: string; points: number }[]
  schoolRanking: { rank: number; name: string; className: string; points: number }[]
  checkins: { title: string; submitted: number; expected: number; cutoffTime: string }[]
  reading: { score: number; validSeconds: number; date: string }[]
  groups: { name: string; leader: string; members: string }[]
  notices: WallpaperNotice[]
  duty: { name: string; area: string }[]
  dutyLeader: string
  leaves: WallpaperAbsence[]
  absences: WallpaperAbsence[]
  praise: { name: string; content: string }[]
  birthdays: { name: string }[]
  cadres: { name: string; role: string }[]
  countdown: WallpaperCountdown | null
  safetyTips: ResolvedSafetyTip[]
  safety: string
  /** None or one. */
  teacherMessage: { title: string; content: string; source: string }[]
  quote: string
  weather: string | null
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
  /** Another one with each class and school. */
  scope?: string
  /** Another one whenever something else is counted. */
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
