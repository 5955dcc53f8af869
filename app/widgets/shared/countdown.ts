import { chinaDate, chinaMoment } from '../../desktop/shared/china-time'
import { type CountdownType, type ExamCountdownSettings, nextInYear, targetMoment } from './countdown-settings-model'
import { remaining } from './time-progress-model'

export type Countdown = {
  label: string
  /** As a calendar counts them. */
  days: number
  date: string
  time: string
  targetAt: number
  progressStartedAt: number
  expired: boolean
}

/** Whole days from today until a date, as a calendar counts them; 0 on the day itself and after it. */
export const daysUntil = (date: string, at: number): number =>
  Math.max(0, Math.round((chinaMoment(date) - chinaMoment(chinaDate(at))) / 86_400_000))

/** What the exam countdown shows; nothing when it is off or has no date. */
export function countdown(settings: ExamCountdownSettings, at: number): Countdown | undefined {
  const { enabled, type, progressStartedAt } = settings
  const target = settings[`${type}Date`]
  if (!enabled || !target) return undefined
  const [date = '', time = ''] = target.split('T')
  const targetAt = targetMoment(target)
  return {
    label: settings[`${type}Label`],
    days: daysUntil(date, at),
    date,
    time,
    targetAt,
    progressStartedAt,
    expired: targetAt <= at,
  }
}

/** The time until a moment, in whole units; nothing is left once it has passed. */
export function timeLeft(targetAt: number, at: number): { days: number; hours: number; minutes: number; seconds: number } {
  const seconds = Math.floor(Math.max(0, targetAt - at) / 1000)
  return {
    days: Math.floor(seconds / 86_400),
    hours: Math.floor(seconds / 3600) % 24,
    minutes: Math.floor(seconds / 60) % 60,
    seconds: seconds % 60,
  }
}

const MOTTOS: Readonly<Record<CountdownType, string>> = { zhongkao: '拼到最后一刻', gaokao: '提笔就是答案', custom: '向目标持续前进' }

export interface CountdownView {
  label: string
  motto: string
  /** `YYYY-MM-DD HH:MM` */
  target: string
  days: number
  /** The days as a calendar counts them, for where they stand alone. */
  calendarDays: number
  /** What is left beside the whole days: `HH:MM:SS`. */
  clock: string
  /** Absent when nobody has set the day. */
  progress?: ReturnType<typeof remaining>
}

/** What the boards of the countdown show. A class that has not set its day yet counts down to the year's last one. */
export function countdownView(settings: ExamCountdownSettings, at: number): CountdownView {
  const { type, progressStartedAt } = settings
  const date = settings[`${type}Date`]
  const target = date || nextInYear('12-31T09:00', at)
  const { days, ...rest } = timeLeft(targetMoment(target), at)
  const { ratio, ...progress } = remaining(progressStartedAt, targetMoment(target), at)
  return {
    label: settings[`${type}Label`],
    motto: MOTTOS[type],
    target: target.replace('T', ' '),
    days,
    calendarDays: daysUntil(target.slice(0, 10), at),
    clock: [rest.hours, rest.minutes, rest.seconds].map((part) => String(part).padStart(2, '0')).join(':'),
    // Only as exact as can be seen, or else the bar would be drawn anew every second.
    ...(date && { progress: { ...progress, ratio: Number(ratio.toFixed(3)) } }),
  }
}
