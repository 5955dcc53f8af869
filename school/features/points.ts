import { chinaDate, chinaWeekday } from '../../app/desktop/shared/china-time'
import { firstText, number } from '../../app/desktop/shared/read'
import { DEFAULT_POINTS_CATEGORIES } from '../../app/points/shared/points-categories'
import type { ClassId, Ground } from '../ground'
import { ok, refuse } from '../http'
import { DAY, HEAD_TEACHER } from '../sample'
import type { Pupil } from './pupils'

declare module '../ground' {
  interface Features {
    points: ReturnType<typeof points>
  }
}

interface PointsRow {
  student_id: number
  student_name: string
  points: number
  reason: string
  category: string
  date: string
  /** Typed in the classroom; the desk needs none. */
  operatorCode: string
}

const PRAISE = [
  [8, '主动帮助同学整理图书角'],
  [20, '课堂发言积极，思路清楚'],
] as const

const BASE_POINTS = 100
const PERIOD_DAYS = 40
const PERIODS = [
  { id: 2, name: '本学期' },
  { id: 1, name: '上学期' },
]

const TEMPLATE = {
  id: 1,
  template_name: `${HEAD_TEACHER.name}的积分表`,
  items: ['朗读有感情', '书写工整', '帮同学讲题'].map((item_name) => ({ item_name, item_type: 'add', category: '语文课' })),
}

/** What pupils get points for, and who leads. */
export function points({ now, findClass, byClass, pupils, routes, snapshots, pushSnapshot }: Ground) {
  const row = ({ id, name }: Pupil, value: number, details: Partial<PointsRow> = {}): PointsRow => ({
    student_id: id,
    student_name: name,
    points: value,
    reason: '课堂发言',
    category: '学习表现',
    date: chinaDate(now()),
    operatorCode: '',
    ...details,
  })

  /** The points that pupils may have after the first weeks of a term, some more and some fewer. */
  const rowsOf = byClass(({ id }) =>
    pupils.of(id).flatMap((pupil, index) =>
      [...Array(2 + ((index * 7) % 5))].map((_, turn) => {
        const { name: category, reasons } = DEFAULT_POINTS_CATEGORIES[(index + turn) % 5] ?? {
          name: '其他',
          reasons: { add: [], deduct: [] },
        }
        const isPraise = (index + turn * 3) % 6 !== 0
        const reason = reasons[isPraise ? 'add' : 'deduct'][turn % 5] ?? category
        const value = 1 + ((index * 3 + turn * 5) % 5)
        return row(pupil, isPraise ? value : -value, { reason, category, date: chinaDate(now() - (index + turn * 11) * DAY) })
      }),
    ),
  )

  function add(pupil: Pupil, value: number, details: Partial<PointsRow>, classId?: ClassId) {
    rowsOf(classId).push(row(pupil, value, details))
    pushSnapshot('ranking', classId)
  }

  /** Everybody's points, the best first. */
  function ranking(classId: number, { counts = (_: PointsRow): boolean => true, base = BASE_POINTS, sortBy = 'total_points' } = {}) {
    const sum = (rows: PointsRow[]) => Math.abs(rows.reduce((total, { points }) => total + points, 0))
    const entries = pupils.of(classId).map(({ id, name }) => {
      const own = rowsOf(classId).filter((each) => each.student_id === id && counts(each))
      const [earned, deducted] = [own.filter(({ points }) => points > 0), own.filter(({ points }) => points < 0)]
      return {
        student_id: id,
        student_name: name,
        class_name: findClass(classId).name,
        earned_points: sum(earned),
        earned_count: earned.length,
        deducted_points: sum(deducted),
        deducted_count: deducted.length,
        total_records: own.length,
        total_points: base + sum(earned) - sum(deducted),
      }
    })
    const value = (entry: object) => number((entry as Record<string, unknown>)[sortBy])
    return entries.sort((one, other) => value(other) - value(one)).map((entry, index) => ({ rank: index + 1, ...entry }))
  }

  /** The first and the last day that are counted. */
  function rangeOf(query: URLSearchParams): { startDate: string; endDate: string } {
    const [view, periodId] = [query.get('view'), query.get('periodId')]
    const anchor = query.get('anchor') || chinaDate(now())
    const day = Date.parse(anchor)
    if (view === 'custom') return { startDate: query.get('startDate') ?? '', endDate: query.get('endDate') ?? '' }
    if (view === 'month') return { startDate: `${anchor.slice(0, 7)}-01`, endDate: `${anchor.slice(0, 7)}-31` }
    if (view === 'week') {
      const monday = day + (1 - chinaWeekday(day)) * DAY
      return { startDate: chinaDate(monday), endDate: chinaDate(monday + 6 * DAY) }
    }
    const begin = chinaDate(now() - PERIOD_DAYS * DAY)
    if (periodId === 'all') return { startDate: '2020-01-01', endDate: chinaDate(now()) }
    return periodId === '1' ? { startDate: '2020-01-01', endDate: begin } : { startDate: begin, endDate: chinaDate(now()) }
  }

  routes({
    'POST /api/v2/student-points': ({ body, classId }) => {
      const pupil = pupils.of(classId).find(({ id }) => String(id) === firstText(body, 'student_id'))
      const value = number((body as Record<string, unknown>).points)
      if (!pupil || !value) return refuse(400, '班里没有这位同学')
      const operatorCode = firstText(body, 'operator_code')
      if (!operatorCode) return refuse(403, '请输入操作码')
      add(pupil, value, { operatorCode, reason: firstText(body, 'reason'), category: firstText(body, 'category') }, classId)
      return ok({ id: rowsOf(classId).length })
    },
    'GET /api/v2/student-points/ranking/:classId': ({ classId, query }) =>
      ok({ ranking: ranking(classId).slice(0, Number(query.get('limit') ?? 20)) }),
    'GET /api/v2/point-periods/class/:classId': ({ classId, query }) => {
      const range = rangeOf(query)
      const category = query.get('category')
      const all = query.get('periodId') === 'all'
      const base = all ? 0 : BASE_POINTS
      const counts = ({ date, category: of }: PointsRow) =>
        date >= range.startDate && date <= range.endDate && (!category || of === category)
      const found = ranking(classId, { counts, base, sortBy: query.get('sortBy') ?? undefined })
      const sum = (name: 'earned_points' | 'deducted_points' | 'total_records') => found.reduce((total, entry) => total + entry[name], 0)
      return ok({
        ranking: found,
        summary: {
          totalStudents: found.length,
          totalAdded: sum('earned_points'),
          totalDeducted: sum('deducted_points'),
          totalRecords: sum('total_records'),
          netPoints: sum('earned_points') - sum('deducted_points'),
        },
        basePoints: base,
        categories: [...new Set(rowsOf(classId).map((each) => each.category))],
        periods: PERIODS,
        currentPeriodId: 2,
        range,
        canManage: false,
      })
    },
    'GET /api/v2/points-templates/classroom-current': () => ok(TEMPLATE),
    'GET /api/v2/points-templates/my-templates': () => ok([{ id: TEMPLATE.id, is_default: true }]),
    'GET /api/v2/points-templates/my-templates/:id': () => ok(TEMPLATE),
    'GET /api/v2/student-praise': ({ classId }) =>
      ok(
        PRAISE.map(([index, content]) => ({
          id: index,
          praise_date: chinaDate(now()),
          student_id: pupils.at(index, classId).id,
          student_name: pupils.at(index, classId).name,
          content,
        })),
      ),
  })

  const leaders = (classId: number) => {
    const monday = now() + (1 - chinaWeekday(now())) * DAY
    return {
      data: { startDate: chinaDate(monday), endDate: chinaDate(monday + 6 * DAY), ranking: ranking(classId).slice(0, 10) },
    }
  }
  snapshots({ ranking: leaders, schoolRanking: leaders })

  return {
    onDesk: (classId: number) => ({
      totals: Object.fromEntries(ranking(classId).map((entry) => [entry.student_name, entry.total_points])),
      fromClassroom: rowsOf(classId).filter(({ operatorCode }) => operatorCode),
    }),
    /** Gives a pupil points, or takes some when `value` is negative. */
    give(name: string, value: number, classId?: ClassId) {
      add(pupils.find(name, classId), value, {}, classId)
    },
  }
}
