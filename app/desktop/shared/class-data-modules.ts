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
