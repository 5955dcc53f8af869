import { chinaDate, chinaMoment, chinaWeekday, minutes, validDate } from '../../desktop/shared/china-time'
import { type ClassroomMode, MODE_NAMES, MODES } from '../../desktop/shared/classroom-modes'
import { failure, type Outcome } from '../../desktop/shared/outcome'
import { type Fields, fields, number } from '../../desktop/shared/read'
import type { RunMode } from './classroom-session'

/** When a mode opens by itself. The fields keep this order, because plans are compared as text, by the school too. */
export interface ClassroomPlan {
  mode: ClassroomMode
  runMode: RunMode
  enabled: boolean
  /** `HH:MM` of China time. */
  start: string
  end: string
  /** 1 = Monday to 7 = Sunday; for weekly plans. */
  days: number[]
  /** Opens the classroom's camera, too. */
  camera: boolean
  scheduleType: 'weekly' | 'once' | 'monthly'
  /** `YYYY-MM-DD`, for a plan that runs once. */
  date: string
  /** For monthly plans. */
  monthDay: number
}

export type ClassroomPlans = Record<ClassroomMode, ClassroomPlan>

/** The run of a plan on one day. */
export interface ClassroomOccurrence {
  /** Mode and day: each mode runs by plan once a day. */
  key: string
  mode: ClassroomMode
  runMode: RunMode
  startAt: number
  endAt: number
  start: string
  end: string
  camera: boolean
}

const USUAL_TIMES: Readonly<Record<ClassroomMode, readonly [start: string, end: string]>> = {
  reading: ['07:35', '08:05'],
  noon: ['13:40', '14:10'],
  study: ['19:00', '21:00'],
}
const WORKDAYS = [1, 2, 3, 4, 5]
const WHOLE_WEEK = [...WORKDAYS, 6, 7]

const CLOCK = /^(?:[01]\d|2[0-3]):[0-5]\d$/

/** Returns a plan as it is stored, or what is wrong with it, for people. */
export function normalizePlan(mode: ClassroomMode, given: unknown): Outcome<{ plan: ClassroomPlan }> {
  const { enabled, camera, ...said } = fields(given)
  const [usualStart, usualEnd] = USUAL_TIMES[mode]
  const { start = usualStart, end = usualEnd, scheduleType = 'weekly', runMode = 'window', date = '' } = present(said)
  if (!isClock(start) || !isClock(end)) return failure(`${MODE_NAMES[mode]}：请输入有效的开始和结束时间`)
  if (end <= start) return failure(`${MODE_NAMES[mode]}：结束时间必须晚于开始时间`)

  const chosen = Array.isArray(said.days) ? said.days.map(number) : WORKDAYS
  const known = WHOLE_WEEK.filter((day) => chosen.includes(day))
  const days = known.length || scheduleType === 'weekly' ? known : WHOLE_WEEK
  if (!days.length) return failure(`${MODE_NAMES[mode]}：请选择至少一个星期`)
  if (scheduleType !== 'weekly' && scheduleType !== 'once' && scheduleType !== 'monthly') return failure('定时类型无效')
  if (scheduleType === 'once' && !validDate(date)) return failure('执行日期无效')
  const monthDay = said.monthDay || 1
  if (!isWhole(monthDay, 1, 31)) return failure('每月日期无效')
  if (runMode !== 'window' && runMode !== 'silent') return failure('运行方式无效')
  return {
    success: true,
    plan: {
      mode,
      runMode,
      enabled: enabled === true,
      start,
      end,
      days,
      camera: camera === true,
      scheduleType,
      date: typeof date === 'string' ? date : '',
      monthDay,
    },
  }
}

/**
 * Reads all plans, from a record by mode or from a list. A plan that breaks the rules is replaced by its mode's usual one,
 * switched off.
 */
export function readPlans(given: unknown): ClassroomPlans {
  const planOf = (mode: ClassroomMode): ClassroomPlan => {
    const said = Array.isArray(given) ? given.find((plan) => fields(plan).mode === mode) : fields(given)[mode]
    const read = normalizePlan(mode, said)
    return read.success ? read.plan : usualPlan(mode)
  }
  return { reading: planOf('reading'), noon: planOf('noon'), study: planOf('study') }
}

export function usualPlan(mode: ClassroomMode): ClassroomPlan {
  const [start, end] = USUAL_TIMES[mode]
  const rest = { days: WORKDAYS, camera: false, scheduleType: 'weekly', date: '', monthDay: 1 } as const
  return { mode, runMode: 'window', enabled: false, start, end, ...rest, days: [...WORKDAYS] }
}

export const isSamePlan = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other)

/** Whether morning and noon reading would meet on some day. 自习 may be planned over either. */
export function plansOverlap({ reading, noon }: Pick<ClassroomPlans, 'reading' | 'noon'>): boolean {
  if (!reading.enabled || !noon.enabled || reading.start >= noon.end || noon.start >= reading.end) return false
  const types = [reading.scheduleType, noon.scheduleType]
  const [first, second] = types[0] === 'once' || types[1] !== 'once' ? [reading, noon] : [noon, reading]
  if (first.scheduleType === 'once') return second.scheduleType === 'once' ? first.date === second.date : runsOn(second, first.date)
  if (first.scheduleType !== second.scheduleType) return true
  if (first.scheduleType === 'monthly') return first.monthDay === second.monthDay
  return first.days.some((day) => second.days.includes(day))
}

/** Whether the plan is for that day, switched on or not. */
export function runsOn({ scheduleType, date, monthDay, days }: ClassroomPlan, day: string): boolean {
  if (scheduleType === 'once') return date === day
  if (scheduleType === 'monthly') return monthDay === Number(day.slice(8))
  return days.includes(chinaWeekday(chinaMoment(day)))
}

/** Today's run of a plan, also when it is over by now. `times` of the timetable take the place of its own. */
export function occurrence(
  plan: ClassroomPlan,
  now: number,
  times: { start: string; end: string } = plan,
): ClassroomOccurrence | undefined {
  const day = chinaDate(now)
  if (!plan.enabled || !runsOn(plan, day)) return undefined
  const { mode, runMode, camera } = plan
  const { start, end } = times
  return { key: runKey(mode, now), mode, runMode, startAt: chinaMoment(day, start), endAt: chinaMoment(day, end), start, end, camera }
}

export const runKey = (mode: ClassroomMode, now: number): string => `${mode}:${chinaDate(now)}`

const isClock = (value: unknown): value is string => typeof value === 'string' && CLOCK.test(value) && minutes(value) !== undefined

export const isWhole = (value: unknown, least: number, most: number): value is number =>
  Number.isInteger(value) && (value as number) >= least && (value as number) <= most

/** The record without the fields that are null or undefined. */
const present = (record: Fields): Fields =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined && value !== null))

export const planList = (plans: ClassroomPlans): ClassroomPlan[] => MODES.map((mode) => plans[mode])
