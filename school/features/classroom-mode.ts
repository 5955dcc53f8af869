import { type ClassroomPlan, planList, readPlans } from '../../app/classroom-mode/shared/classroom-schedule'
import type { RunMode } from '../../app/classroom-mode/shared/classroom-session'
import { chinaDate } from '../../app/desktop/shared/china-time'
import type { ClassroomMode } from '../../app/desktop/shared/classroom-modes'
import { fields, list, number, text } from '../../app/desktop/shared/read'
import type { ClassId, Ground } from '../ground'
import { ok, refuse } from '../http'

declare module '../ground' {
  interface Features {
    classroomMode: ReturnType<typeof classroomMode>
  }
}

type Reading = Exclude<ClassroomMode, 'study'>

/** How a session goes, as its classroom tells. */
interface Report {
  mode: ClassroomMode
  runMode: RunMode
  state: string
  reason: string
  score: number | null
  validSeconds: number
  trend: { t: number; v: number | null }[]
}

/** The other classes in the ranking, with their scores. */
const OTHERS = [
  ['三年级一班', 91],
  ['三年级四班', 84],
  ['三年级五班', 77],
] as const

/** When classes read, what, and how well. */
export function classroomMode({ now, findClass, byClass, broadcasts, routes, push, changed }: Ground) {
  const kept = byClass(() => ({
    revision: 0,
    plans: [] as ClassroomPlan[],
    contents: {} as Partial<Record<Reading, { text: string; date: string }>>,
    rows: new Map<string, Record<string, unknown>>(),
    report: undefined as Report | undefined,
    ranked: undefined as { score: number; validSeconds: number } | undefined,
  }))

  const copyOf = (classId?: ClassId) => {
    const { revision, plans, contents } = kept(classId)
    return { revision: revision || null, plans, contents }
  }

  /** Tells a classroom at once that its plans or texts have changed at the school. */
  function revise(classId?: ClassId): void {
    kept(classId).revision += 1
    push({ type: 'classroom.plans.updated', settings: copyOf(classId) }, classId)
  }

  const send = (name: string, instructions: object, classId?: ClassId) =>
    broadcasts.command(name, { classId: String(findClass(classId).id), issuedAt: now(), ...instructions }, { classId })

  routes({
    'GET /api/v2/devices/classroom-startup/:classId': ({ classId }) => ok(copyOf(classId)),
    'PUT /api/v2/devices/classroom-startup/:classId': ({ classId, body }) => {
      const own = kept(classId)
      const { revision, plans, contents } = fields(body)
      if (text(revision) !== text(own.revision || '')) return refuse(409, '计划已被其他老师修改')
      Object.assign(own, { revision: own.revision + 1, plans, contents })
      changed()
      return ok({ revision: own.revision })
    },
    'POST /api/v2/classroom-ranking/history-v4/sync': ({ classId, body }) => {
      const { source, rows } = fields(body)
      const own = kept(classId).rows
      for (const row of list(rows).map(fields)) {
        const known = fields(own.get(text(row.key))?.sources)
        own.set(text(row.key), { ...row, sources: { ...known, [text(source)]: row.updatedAt } })
      }
      changed()
      return ok({ rows: [...own.values()] })
    },
    'POST /api/v2/classroom-ranking/snapshot-v3': ({ classId, body }) => {
      const { version, eligible, intensity, continuity, stability, validSeconds } = fields(body)
      const own = kept(classId)
      const score = Math.round((number(intensity) + number(continuity) + number(stability)) / 3) || 0
      own.ranked = eligible === true ? { score, validSeconds: number(validSeconds) } : undefined
      const { id, name, grade } = findClass(classId)
      const rows = [
        ...OTHERS.map(([className, others], index) => ({ classId: String(900 + index), className, score: others, validSeconds: 1500 })),
        ...(own.ranked ? [{ classId: String(id), className: name, ...own.ranked }] : []),
      ].sort((one, other) => other.score - one.score)
      const rank = rows.findIndex((row) => row.classId === String(id)) + 1
      changed()
      return ok({
        version,
        grade,
        participants: rows.length,
        rank: rank || undefined,
        rows,
        message: '同年级有效朗读比较',
        reportedAt: now(),
      })
    },
    'POST /api/v2/classroom-ranking/snapshot-v3/leave': ({ classId }) => {
      kept(classId).ranked = undefined
      changed()
      return ok({})
    },
    'POST /api/v2/devices/classroom-data/report': ({ classId, body }) => {
      kept(classId).report = fields(body) as unknown as Report
      changed()
      return ok({})
    },
  })

  return {
    onDesk(classId: number) {
      const { plans, contents, report, ranked, rows } = kept(classId)
      return { plans: planList(readPlans(plans)), contents, report, ranked, days: rows.size }
    },
    /** `start` and `stop` return the id of their command. */
    start: (mode: ClassroomMode, { minutes = 30, runMode = 'window' as RunMode, camera = false } = {}, classId?: ClassId) =>
      send('classroom_start', { mode, durationMinutes: minutes, runMode, camera }, classId),
    stop: (classId?: ClassId) => send('classroom_stop', {}, classId),
    plan(mode: Reading, changes: Partial<ClassroomPlan>, classId?: ClassId): void {
      const own = kept(classId)
      const plans = readPlans(own.plans)
      own.plans = planList({ ...plans, [mode]: { ...plans[mode], ...changes } }).filter((plan) => plan.mode !== 'study')
      revise(classId)
    },
    /** What the class reads today. */
    write(mode: Reading, content: string, classId?: ClassId): void {
      const own = kept(classId)
      own.contents = { ...own.contents, [mode]: { text: content, date: chinaDate(now()) } }
      revise(classId)
    },
  }
}
