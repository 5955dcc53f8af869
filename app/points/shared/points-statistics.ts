import { type CallPupil, calledIn } from '../../class-data/shared/pupils'
import { fields, firstText, list, number, text } from '../../desktop/shared/read'

/** What a pupil has gained and lost. */
export type PointsRow = {
  /** The place in the ranking, counted from 1. */
  place: number
  name: string
  earned: number
  earnedCount: number
  deducted: number
  deductedCount: number
  records: number
  total: number
}

export const SORTS = {
  total_points: '评比积分',
  earned_points: '加分合计',
  deducted_points: '扣分合计',
  earned_count: '加分次数',
  deducted_count: '扣分次数',
  total_records: '记录数',
} as const

export const RANGES = { period: '整个周期', week: '按周', month: '按月', custom: '自定义日期' } as const

/** What is counted, by the names that the school has for it. Dates are `YYYY-MM-DD`. */
export type PointPeriodFilters = {
  /** `current`, `all`, or the id of a period that has ended. */
  periodId: string
  view: keyof typeof RANGES
  /** A day of the week or month; the present one without it. */
  anchor: string
  startDate: string
  endDate: string
  /** All of them when empty. */
  category: string
  sortBy: keyof typeof SORTS
}

export const START_FILTERS: PointPeriodFilters = {
  periodId: 'current',
  view: 'period',
  anchor: '',
  startDate: '',
  endDate: '',
  category: '',
  sortBy: 'total_points',
}

export type PointPeriodStatistics = {
  ranking: PointsRow[]
  /** Numbers that the school did not give are missing. */
  summary: { students: number; added?: number; deducted?: number; records?: number; net?: number; base?: number }
  categories: string[]
  /** Earlier periods, which have ended. */
  periods: { id: string; name: string }[]
  range: { startDate: string; endDate: string }
}

export function readPointsRows(ranking: unknown, called: CallPupil): PointsRow[] {
  return list(ranking).map((row, index) => {
    const count = (name: string) => number(fields(row)[name]) || 0
    return {
      place: count('rank') || index + 1,
      name: calledIn(row, called) || '未命名学生',
      earned: count('earned_points'),
      earnedCount: count('earned_count'),
      deducted: count('deducted_points'),
      deductedCount: count('deducted_count'),
      records: count('total_records'),
      total: count('total_points'),
    }
  })
}

/** Undefined for an answer without a ranking. */
export function readPointPeriodStatistics(data: unknown, called: CallPupil): PointPeriodStatistics | undefined {
  const { ranking, summary, basePoints, categories, periods, currentPeriodId, range } = fields(data)
  if (!Array.isArray(ranking)) return undefined
  const known = (value: unknown) => (Number.isFinite(number(value)) ? number(value) : undefined)
  const { totalStudents, totalAdded, totalDeducted, totalRecords, netPoints } = fields(summary)
  return {
    // The rows come in the order that was asked for, in which places are counted.
    ranking: readPointsRows(ranking, called).map((row, index) => ({ ...row, place: index + 1 })),
    summary: {
      students: known(totalStudents) ?? ranking.length,
      added: known(totalAdded),
      deducted: known(totalDeducted),
      records: known(totalRecords),
      net: known(netPoints),
      base: known(basePoints),
    },
    categories: list(categories).map(text).filter(Boolean),
    periods: list(periods)
      .map((period) => ({ id: firstText(period, 'id'), name: firstText(period, 'name') }))
      .filter(({ id }) => id && id !== text(currentPeriodId)),
    range: { startDate: firstText(range, 'startDate'), endDate: firstText(range, 'endDate') },
  }
}

/** What is wrong with the dates, for people; empty when they can be asked for. */
export function dateFault({ view, startDate, endDate }: PointPeriodFilters): string {
  if (view !== 'custom') return ''
  if (!startDate || !endDate) return '请选择开始日期和结束日期'
  return endDate < startDate ? '结束日期不能早于开始日期' : ''
}

/** The average with one decimal; an exact half goes away from zero. */
export function averagePoints(rows: readonly PointsRow[]): string {
  const sum = rows.reduce((total, row) => total + row.total, 0)
  const tenths = rows.length ? Math.round((Math.abs(sum) * 10) / rows.length) / 10 : 0
  return `${sum < 0 && tenths ? '-' : ''}${rows.length ? tenths.toFixed(1) : 0}`
}
