import { breakTime, lessonTimes } from '../../class-data/shared/lessons'
import type { WelcomeQuoteSettings } from '../../display-settings/shared/display-settings'

/**
 * Whether the main window should be up with the home page: in breaks, and away in lessons. Undefined leaves it as it is.
 * `periodRows` are the school's bells, undefined while nobody knows them.
 */
export function welcomeMode(
  settings: Pick<WelcomeQuoteSettings, 'welcomeDisplayMode' | 'welcomeNoScheduleMode'>,
  periodRows: unknown,
  at: number,
): 'show' | 'hide' | undefined {
  if (settings.welcomeDisplayMode === 'always') return 'show'
  if (periodRows === undefined) return undefined
  if (!lessonTimes(periodRows).length) return settings.welcomeNoScheduleMode === 'show' ? 'show' : 'hide'
  return breakTime(periodRows, at) === 'between lessons' ? 'show' : 'hide'
}
