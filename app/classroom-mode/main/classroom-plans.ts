import type { ClassData } from '../../class-data/main'
import { pause } from '../../desktop/main/clock'
import type { Core } from '../../desktop/main/core'
import { createEvents } from '../../desktop/main/events'
import { assign } from '../../desktop/shared/assign'
import { chinaDate } from '../../desktop/shared/china-time'
import { type ClassroomMode, readMode } from '../../desktop/shared/classroom-modes'
import { failure, type Outcome } from '../../desktop/shared/outcome'
import { fields, list, rows } from '../../desktop/shared/read'
import type { PlanEdit } from '../shared/channels'
import { type ClassroomContent, type ClassroomContents, LONGEST_CONTENT, readContents } from '../shared/classroom-contents'
import { findCoursePeriod } from '../shared/classroom-course-period'
import { type ClassroomPlan, type ClassroomPlans, isSamePlan, normalizePlan, planList, plansOverlap } from '../shared/classroom-schedule'
import type { ClassroomRecord, ClassroomRecords } from './classroom-records'

export type PlanEvents = {
  /** The plans were changed in the settings centre, in a session's window or at the school. */
  plansChanged: (plans: ClassroomPlans) => void
  contentsChanged: (contents: ClassroomContents) => void
  /** Plans or contents were changed in this classroom, and have to go to the school. */
  changedHere: () => void
}

export type ClassroomPlanning = ReturnType<typeof createClassroomPlanning>

const NOT_KEPT = '本机保存失败，请重试'
const NO_CLASS = '请先登录班级'
const TIMETABLE = ['courses', 'periods'] as const
const TIMETABLE_MS = 10_000

/** Keeps when the class reads, and what. All changes are made here, and everybody is told of them. */
export function createClassroomPlanning(
  { clock }: Pick<Core, 'clock'>,
  { records, classData }: { records: ClassroomRecords; classData: Pick<ClassData, 'ensure' | 'read' | 'term'> },
) {
  const events = createEvents<PlanEvents>('classroom-plans')

  function keep({ kept, file }: ClassroomRecord, changes: { plans?: ClassroomPlans; contents?: ClassroomContents }): Promise<boolean> {
    assign(kept, changes)
    if (changes.plans) events.tell('plansChanged', changes.plans)
    if (changes.contents) events.tell('contentsChanged', changes.contents)
    return file.save()
  }

  /** Resolves once the timetable is known, or when the school has been silent for so long that the times of the plans have to do. */
  async function timetable(): Promise<void> {
    const asked = classData.ensure(TIMETABLE).catch((error) => console.warn('[classroom] the timetable could not be read:', error))
    if (TIMETABLE.every((module) => classData.read(module).data)) return
    await Promise.race([asked, pause(clock, TIMETABLE_MS)])
  }

  return {
    on: events.on,
    /** Undefined while no class is logged in. */
    plans: () => records.own()?.kept.plans,
    contents: () => records.own()?.kept.contents ?? {},

    /** Changes only the plans that were edited. */
    async save(given: unknown): Promise<Outcome<{ plans: ClassroomPlan[] }>> {
      const record = records.own()
      if (!record) return failure(NO_CLASS)
      const next = { ...record.kept.plans }
      const edits = list(given).map((edit) => fields(edit) as unknown as PlanEdit)
      for (const { plan, before } of edits) {
        const mode = readMode(fields(plan).mode)
        if (!mode) return failure('定时类型无效')
        if (!isSamePlan(record.kept.plans[mode], before)) return failure('计划已更新，请重新打开设置后修改')
        const read = normalizePlan(mode, plan)
        if (!read.success) return read
        next[mode] = read.plan
      }
      const isReadingEdited = edits.some(({ plan }) => plan.mode !== 'study')
      if (isReadingEdited && plansOverlap(next)) return failure('早读与午读计划时间重叠')
      const isKept = await keep(record, { plans: next })
      if (isReadingEdited) events.tell('changedHere')
      return isKept ? { success: true, plans: planList(next) } : failure(NOT_KEPT)
    },

    async saveContent(given: unknown): Promise<Outcome<{ contents: ClassroomContents }>> {
      const record = records.own()
      if (!record) return failure(NO_CLASS)
      const { mode: named, text: written, before } = fields(given)
      const mode = readMode(named)
      if (!mode || typeof written !== 'string' || written.length > LONGEST_CONTENT) return failure('内容或日期无效')
      if (!isSamePlan(record.kept.contents[mode] ?? null, before ?? null)) return failure('内容已被老师更新，请重新编辑')
      const content: ClassroomContent = { text: written.trim(), date: chinaDate(clock.now()) }
      const contents = { ...record.kept.contents, [mode]: content }
      const isKept = await keep(record, { contents })
      if (mode !== 'study') events.tell('changedHere')
      return isKept ? { success: true, contents } : failure(NOT_KEPT)
    },

    /**
     * Takes the school's plans and texts for 早读 and 午读; 自习 is planned in the classroom alone. A mode that the school leaves out
     * is switched off. Where one plan cannot run, no plan is changed, but the texts are taken all the same.
     */
    takeSchools(given: { plans: unknown; contents: unknown }): Outcome {
      const record = records.own()
      if (!record) return failure(NO_CLASS)
      const { reading, noon } = readContents(given.contents)
      const { study } = record.kept.contents
      const contents = { ...(reading && { reading }), ...(noon && { noon }), ...(study && { study }) }
      const next = { ...record.kept.plans }
      for (const mode of ['reading', 'noon'] as const) {
        const said = list(given.plans).filter((plan) => fields(plan).mode === mode)
        const read = normalizePlan(mode, said.length ? said[said.length - 1] : { ...next[mode], enabled: false })
        if (!read.success) {
          void keep(record, { contents })
          return read
        }
        next[mode] = read.plan
      }
      void keep(record, { plans: next, contents })
      return { success: true }
    },

    timetable,
    /** Today's reading lesson, as far as the timetable is known. */
    period(mode: ClassroomMode) {
      void timetable()
      const [courseRows, schoolRows] = TIMETABLE.map((module) => rows(classData.read(module).data)) as [unknown[], unknown[]]
      return findCoursePeriod(mode, { courseRows, schoolRows, term: classData.term() }, clock.now())
    },
  }
}
