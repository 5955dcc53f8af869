import { BREAK } from '../../class-data/shared/courses'
import { isDeclaredLesson, readPeriods } from '../../class-data/shared/timetable-rows'
import { minutes } from '../../desktop/shared/china-time'
import type { WelcomeQuoteSettings } from '../../wallpaper/shared/display-settings'

/** One lesson of the school's bells, in minutes since midnight. */
export type WelcomeClassPeriod = { start: number; end: number }

/** The lessons of a day by the bells; breaks, meals and what cannot be read are none. */
export function classPeriods(rows: unknown): WelcomeClassPeriod[] {
  return readPeriods(rows)
    .filter(isDeclaredLesson)
    .map(({ start, end, order }) => ({ start: minutes(start) ?? Number.NaN, end: minutes(end) ?? Number.NaN, order }))
    .filter(({ start, end }) => end > start)
    .sort((one, other) => one.start - other.start || one.order - other.order || one.end - other.end)
    .map(({ start, end }) => ({ start, end }))
}

/**
 * Whether the main window should be up with the home page: in breaks, and away in lessons. Undefined leaves it as it is.
 * `now` counts minutes since midnight, `periods` are undefined while nobody knows the bells.
 */
export function welcomeMode(
  settings: Pick<WelcomeQuoteSettings, 'welcomeDisplayMode' | 'welcomeNoScheduleMode'>,
  periods: readonly WelcomeClassPeriod[] | undefined,
  now: number,
): 'show' | 'hide' | undefined {
  if (settings.welcomeDisplayMode === 'always') return 'show'
  if (!periods) return undefined
  if (!periods.length) return settings.welcomeNoScheduleMode === 'show' ? 'show' : 'hide'
  const isBreak = periods.some(({ end }, index) => {
    const next = periods[index + 1]
    return next && now >= end + BREAK.after && now < next.start - BREAK.before
  })
  return isBreak ? 'show' : 'hide'
}
