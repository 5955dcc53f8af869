import { projectAttendance } from '../../attendance/shared/attendance-validity'
import type { ClassData } from '../../class-data/main'
import { CLASS_CREDENTIALS, type ClassDataModule } from '../../class-data/shared/class-data'
import { todayCourses } from '../../class-data/shared/courses'
import { homework, missingHomework } from '../../class-data/shared/homework'
import { birthdays, praise } from '../../class-data/shared/students'
import type { Connection } from '../../connection/main/connection'
import type { Clock } from '../../desktop/main/clock'
import { chinaDate } from '../../desktop/shared/china-time'
import { fields, firstText, rows, text } from '../../desktop/shared/read'
import { resolveSafetyTips } from '../../welcome/shared/welcome-quotes'
import {
  away,
  cadres,
  checkins,
  classPeriods,
  duty,
  dutyLeader,
  groups,
  isRankingCurrent,
  quoteOfDay,
  ranking,
  teacherMessage,
} from '../shared/class-day'
import { neededModules } from '../shared/desktop-data'
import type { DynamicDesktopSettings } from '../shared/desktop-settings'
import type { WelcomeQuoteSettings } from '../shared/display-settings'
import { selectNotices } from '../shared/notice-choice'
import { nextNoticeEnd, noticeItems, todoItems } from '../shared/notices'
import { project } from '../shared/seat-chart'
import type { DynamicDesktopSnapshot, WallpaperCountdown, WallpaperData, WallpaperHeaderNotifications } from '../shared/snapshot'

/** What other features show on the wallpaper. A module whose feature has handed in nothing stays empty. */
export interface WallpaperShares {
  countdown?: () => WallpaperCountdown | null
  weather?: () => string | null
  /** The question that a teacher has put to the class. */
  questions?: () => WallpaperData['questions']
  /** What the class does as one now. */
  headerActivity?: () => WallpaperData['headerActivity']
  /** How well it read today. */
  reading?: () => WallpaperData['reading']
}

export interface DynamicDesktopDataNeeds {
  clock: Pick<Clock, 'now'>
  connection: Pick<Connection, 'readAuthData'>
  classData: Pick<ClassData, 'read'>
  /** With all that is changed for a while only. */
  getSettings: () => WelcomeQuoteSettings
  shares: () => WallpaperShares
  getHeaderNotifications: (rows: { todos: readonly unknown[]; broadcasts: readonly unknown[] }) => WallpaperHeaderNotifications
  getWallpaperRevision: () => string
  /** While it is not, what is so today may have changed unheard. */
  isSyncConnected: () => boolean
}

/** More than any class has of anything. The page would draw and measure each row, for minutes where a school sends thousands. */
const MOST_ROWS = 200
const withinReason = <Value>(value: Value): Value => (Array.isArray(value) ? (value.slice(0, MOST_ROWS) as Value) : value)

/** Makes what the wallpaper shows of all that the client knows at this moment. It asks nobody and keeps nothing. */
export function createDynamicDesktopDataService(needs: DynamicDesktopDataNeeds) {
  const { clock, connection, classData, isSyncConnected } = needs

  const envelopeOf = (module: ClassDataModule) => classData.read(module).data
  const rowsOf = (module: ClassDataModule) => rows(envelopeOf(module))
  /** The one record of a module that is no list. */
  const recordOf = (module: ClassDataModule) => fields(envelopeOf(module)?.data ?? envelopeOf(module))
  function isMissing(module: ClassDataModule): boolean {
    const { data, stale } = classData.read(module)
    return stale || !data
  }
  const stateOf = (...modules: ClassDataModule[]) => (modules.some(isMissing) ? 'unavailable' : 'ready')
  const readyIf = (is: boolean) => (is ? 'ready' : 'unavailable')

  function dataOf(classId: string, settings: WelcomeQuoteSettings, now: number): WallpaperData {
    const preferences = settings.dynamicDesktop
    const { modules } = preferences
    const shares = needs.shares()
    const students = rowsOf('students')
    const periods = rowsOf('periods')
    const courses = withinReason(todayCourses(rowsOf('courses'), periods, now))
    const [todos, broadcasts] = [rowsOf('todos'), rowsOf('broadcasts')]
    const attendance = projectAttendance(recordOf('attendanceToday'), { now, periods })
    const { leaves, absences } = away(attendance)
    const dutyToday = today('dutyToday', now)
    const officers = cadres(rowsOf('cadres'))
    const safetyTips = resolveSafetyTips(settings, recordOf('safety'))
    const message = teacherMessage(recordOf('teacherMessage'), classId, now)

    /** What belongs to a module, while it is on. */
    const on = <Value>(module: keyof DynamicDesktopSettings['modules'], value: () => Value, otherwise: Value) =>
      modules[module] ? withinReason(value()) : otherwise
    return {
      seats: on('seats', () => project(recordOf('seatLayout'), students), null),
      headerNotifications: needs.getHeaderNotifications({ todos, broadcasts }),
      headerCourses: courses,
      headerActivity: shares.headerActivity?.() ?? null,
      noticeRefreshAt: on('notices', () => nextNoticeEnd(todos, broadcasts, preferences, now), 0),
      attendanceRefreshAt: on('leaves', () => attendance.nextChangeAt, 0),
      teacherMessageRefreshAt: on('teacherMessage', () => message.teacherMessageRefreshAt, 0),
      courses: on('courses', () => courses, []),
      classPeriods: classPeriods(periods),
      questions: on('questions', () => shares.questions?.() ?? null, null),
      homework: on('homework', () => homework(rowsOf('homework'), now), []),
      missingHomework: on('missingHomework', () => missingHomework(rowsOf('studentHomework'), students, classId, now), []),
      ranking: on('ranking', () => ranking(recordOf('ranking'), preferences.rankingLimit, now), []),
      schoolRanking: on('schoolRanking', () => ranking(recordOf('schoolRanking'), preferences.schoolRankingLimit, now), []),
      checkins: on('checkins', () => checkins(rowsOf('checkins'), now), []),
      reading: on('reading', () => shares.reading?.() ?? [], []),
      groups: on('groups', () => groups(recordOf('studentGroups')), []),
      notices: on(
        'notices',
        () => selectNotices([...todoItems(todos, now), ...noticeItems(broadcasts, preferences, now)], preferences.noticeLimit),
        [],
      ),
      duty: on('duty', () => duty(dutyToday?.items), []),
      dutyLeader: dutyLeader(dutyToday, officers),
      leaves: on('leaves', () => leaves, []),
      absences: on('leaves', () => absences, []),
      praise: on('praise', () => praise(rowsOf('praise'), students, now), []),
      birthdays: on('birthdays', () => birthdays(students, now), []),
      cadres: on('cadres', () => officers, []),
      countdown: on('countdown', () => shares.countdown?.() ?? null, null),
      safetyTips,
      safety: safetyTips[0]?.text ?? '课间不追逐打闹，上下楼梯靠右慢行。',
      teacherMessage: on('teacherMessage', () => message.teacherMessage, []),
      quote: on('quote', () => quoteOfDay(settings.customQuotes, now), ''),
      weather: on('weather', () => shares.weather?.() ?? null, null),
    }
  }

  /** What the school said of a day, if that is today. */
  function today(module: 'dutyToday' | 'attendanceToday', now: number) {
    const day = recordOf(module)
    return firstText(day, 'date') === chinaDate(now) ? day : undefined
  }

  /** Whether each module's data can be trusted. */
  function statesOf({ countdown, weather }: WallpaperData, now: number): DynamicDesktopSnapshot['moduleStates'] {
    return {
      courses: stateOf('courses', 'periods'),
      homework: stateOf('homework'),
      missingHomework: stateOf('studentHomework', 'students'),
      // An older way to the notices knows those of the class alone.
      notices: envelopeOf('broadcasts')?.desktopNoticeLegacy === true ? 'partial' : stateOf('todos', 'broadcasts'),
      duty: readyIf(isSyncConnected() && today('dutyToday', now) !== undefined),
      leaves: readyIf(isSyncConnected() && today('attendanceToday', now) !== undefined),
      praise: stateOf('praise'),
      birthdays: readyIf(rowsOf('students').length > 0 || !isMissing('students')),
      cadres: stateOf('cadres'),
      countdown: countdown ? 'ready' : 'unconfigured',
      quote: 'ready',
      teacherMessage: stateOf('teacherMessage'),
      weather: readyIf(weather !== null),
      safety: stateOf('safety'),
      ranking: isRankingCurrent(recordOf('ranking'), now) ? stateOf('ranking') : 'unavailable',
      schoolRanking: isRankingCurrent(recordOf('schoolRanking'), now) ? stateOf('schoolRanking') : 'unavailable',
      checkins: stateOf('checkins'),
      groups: stateOf('studentGroups'),
      reading: 'ready',
    }
  }

  return {
    snapshot(): DynamicDesktopSnapshot {
      const now = clock.now()
      const settings = needs.getSettings()
      const preferences = settings.dynamicDesktop
      const { modules } = preferences
      const auth = connection.readAuthData()
      const classId = text(auth?.classId)
      const date = chinaDate(now)
      if (!classId || !firstText(auth, ...CLASS_CREDENTIALS)) {
        const countdown = modules.countdown && needs.shares().countdown?.()
        return { authenticated: false, preferences, date, data: countdown ? { countdown } : {} }
      }
      const data = dataOf(classId, settings, now)
      const needed = [...neededModules(preferences), ...(modules.seats ? (['students', 'seatLayout'] as const) : [])]
      return {
        authenticated: true,
        classId,
        schoolName: text(auth?.schoolName),
        className: text(auth?.className) || `班级 ${classId}`,
        date,
        preferences,
        data,
        moduleStates: statesOf(data, now),
        backgroundRevision: needs.getWallpaperRevision(),
        unavailable: [...new Set(needed)].filter(isMissing),
        cachedAt: now,
      }
    },
  }
}
