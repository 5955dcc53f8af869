import { isDeclaredLesson } from '../../class-data/shared/courses'
import { minutes } from '../../desktop/shared/china-time'
import { first, firstText, list, number } from '../../desktop/shared/read'
import type { WelcomeQuoteSettings } from '../../wallpaper/shared/display-settings'

/** One lesson of the school's bells, in minutes since midnight. */
export type WelcomeClassPeriod = { start: number; end: number }

/** After a lesson the class first packs up and listens; before the next one it sits down. */
const SHOW_AFTER = 2
const HIDE_BEFORE = 1

/** The lessons of a day by the bells; breaks, meals and what cannot be read are none. */
export function classPeriods(rows: unknown): WelcomeClassPeriod[] {
  return list(rows)
    .filter(isDeclaredLesson)
    .map((row) => ({
      start: minutes(firstText(row, 'start_time', 'startTime')) ?? Number.NaN,
      end: minutes(firstText(row, 'end_time', 'endTime')) ?? Number.NaN,
      order: number(first(row, 'sort_order', 'sortOrder')) || 0,
    }))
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
    return next && now >= end + SHOW_AFTER && now < next.start - HIDE_BEFORE
  })
  return isBreak ? 'show' : 'hide'
}
