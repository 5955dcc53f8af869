import { chinaDate, chinaMoment } from '../../desktop/shared/china-time'
import { fields, firstText, number } from '../../desktop/shared/read'

export type Countdown = {
  label: string
  /** Whole days from today; 0 on the day itself and after it. */
  days: number
  date: string
  time: string
  targetAt: number
  progressStartedAt: number
  expired: boolean
}

const LABELS = { zhongkao: '中考', gaokao: '高考', custom: '目标日' }

/** What the exam countdown shows; nothing when it is off or its date is none. */
export function countdown(config: unknown, at: number): Countdown | undefined {
  const { enabled, type, progressStartedAt } = fields(config)
  const kind = type === 'gaokao' || type === 'custom' ? type : 'zhongkao'
  const [, date, time = '09:00'] = /^(\d{4}-\d{2}-\d{2})(?:[T ](\d{2}:\d{2}))?/.exec(firstText(config, `${kind}Date`)) ?? []
  if (enabled === false || !date) return undefined
  const targetAt = chinaMoment(date, time)
  // 31 February would be taken for a day in March.
  if (Number.isNaN(targetAt) || chinaDate(targetAt) !== date) return undefined
  return {
    label: firstText(config, `${kind}Label`) || LABELS[kind],
    days: Math.max(0, Math.round((chinaMoment(date) - chinaMoment(chinaDate(at))) / 86_400_000)),
    date,
    time,
    targetAt,
    progressStartedAt: number(progressStartedAt) || 0,
    expired: targetAt <= at,
  }
}
