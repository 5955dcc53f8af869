import { chinaClock, chinaDate, chinaMoment } from '../../desktop/shared/china-time'
import { fields, text, word } from '../../desktop/shared/read'

/** The exams that a class can count down to; `custom` is whatever else it looks forward to. */
export const types = ['zhongkao', 'gaokao', 'custom'] as const
export type CountdownType = (typeof types)[number]

export const labels: Readonly<Record<CountdownType, string>> = { zhongkao: '中考', gaokao: '高考', custom: '自定义' }

export const LONGEST_LABEL = 16

/** The class's countdown. Dates are `YYYY-MM-DDTHH:MM` in China time; only the custom one can be empty. */
export type ExamCountdownSettings = Record<`${CountdownType}Date` | `${CountdownType}Label`, string> & {
  /** The small window on the desktop. The home page's countdown goes by it too. */
  enabled: boolean
  type: CountdownType
  /** `break`: the small window steps aside for lessons. */
  displayMode: 'always' | 'break'
  theme: 'green' | 'sunrise' | 'ocean'
  /** Since when this very target has been counted down to. */
  progressStartedAt: number
}

/** The settings that people choose. */
export type CountdownChoices = Omit<ExamCountdownSettings, 'progressStartedAt'>

/** The usual first day, where the school has not said otherwise. */
const REFERENCE_DATES = { zhongkao: '06-30T08:30', gaokao: '06-07T09:00' }

/** The moment of a date as the countdown's settings hold it. */
export const targetMoment = (date: string): number => chinaMoment(date.slice(0, 10), date.slice(11))

/** A date without a time means 09:00; anything that is no date is empty. */
export function normalizeDate(value: unknown): string {
  const [, day, clock = '09:00'] = /^(\d{4}-\d{2}-\d{2})(?:[T\s](\d{2}:\d{2})(?::\d{2})?)?$/.exec(text(value)) ?? []
  if (!day) return ''
  const date = `${day}T${clock}`
  const at = targetMoment(date)
  // 31 February and 24:00 would be taken for a later day.
  return !Number.isNaN(at) && `${chinaDate(at)}T${chinaClock(at)}` === date ? date : ''
}

/** The next usual first day of an exam. */
export function defaultDate(type: CountdownType, now = Date.now()): string {
  return type === 'custom' ? '' : nextInYear(REFERENCE_DATES[type], now)
}

/** The next time when the calendar says `MM-DDTHH:MM`. */
export function nextInYear(day: string, now: number): string {
  const year = Number(chinaDate(now).slice(0, 4))
  const next = `${year}-${day}`
  return targetMoment(next) > now ? next : `${year + 1}-${day}`
}

/** Makes complete and valid choices of whatever is stored or sent. */
export function normalize(raw: unknown, now = Date.now()): CountdownChoices {
  const given = fields(raw)
  const date = (type: CountdownType) => normalizeDate(given[`${type}Date`]) || defaultDate(type, now)
  return {
    enabled: given.enabled !== false,
    type: word(given.type, ...types),
    displayMode: word(given.displayMode, 'always', 'break'),
    theme: word(given.theme, 'green', 'sunrise', 'ocean'),
    zhongkaoLabel: labelOf(given.zhongkaoLabel, 'zhongkao'),
    gaokaoLabel: labelOf(given.gaokaoLabel, 'gaokao'),
    customLabel: labelOf(given.customLabel, 'custom'),
    zhongkaoDate: date('zhongkao'),
    gaokaoDate: date('gaokao'),
    customDate: date('custom'),
  }
}

function labelOf(given: unknown, type: CountdownType): string {
  const label = text(given).slice(0, LONGEST_LABEL).trim() || type
  // Earlier versions stored the type's own name.
  const known = types.find((each) => each === label)
  return known ? labels[known] : label
}
