import { chinaDate, chinaMoment } from '../../desktop/shared/china-time'
import { type ExamCountdownSettings, targetMoment } from './countdown-settings-model'

export type Countdown = {
  label: string
  /** Whole days from today, as a calendar counts them; 0 on the day itself and after it. */
  days: number
  date: string
  time: string
  targetAt: number
  progressStartedAt: number
  expired: boolean
}

/** What the exam countdown shows; nothing when it is off or has no date. */
export function countdown(settings: ExamCountdownSettings, at: number): Countdown | undefined {
  const { enabled, type, progressStartedAt } = settings
  const target = settings[`${type}Date`]
  if (!enabled || !target) return undefined
  const [date = '', time = ''] = target.split('T')
  const targetAt = targetMoment(target)
  return {
    label: settings[`${type}Label`],
    days: Math.max(0, Math.round((chinaMoment(date) - chinaMoment(chinaDate(at))) / 86_400_000)),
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
