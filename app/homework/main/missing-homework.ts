import type { Connection } from '../../connection/main/connection'
import { isRefusalForNow } from '../../connection/shared/envelope'
import type { SchoolAnswer } from '../../connection/shared/school-answer'
import type { Clock } from '../../desktop/main/clock'
import { validDate } from '../../desktop/shared/china-time'
import { failure, type Outcome } from '../../desktop/shared/outcome'
import { fields, firstText, number, text } from '../../desktop/shared/read'
import { type HomeworkContext, isOf, type MissingHomework, readMissingHomework } from '../shared/missing-homework'
import { createCheckedHomeworkRequest, notWritten, refusedAnswer } from './checked-request'
import type { HomeworkMissingHistory } from './homework-missing-history'

/** How long all requests of one press may take together. */
const PATIENCE_MS = 20_000
const PAGE_SIZE = 500

const NO_CONTEXT = '请选择日期和科目'

type SchoolRefusal = Extract<SchoolAnswer, { success: false }>

/** What a teacher registers at the board, and what becomes of it. What the school has taken is remembered here too. */
export function createMissingHomework({
  clock,
  connection,
  history,
  changed,
}: {
  clock: Clock
  connection: Pick<Connection, 'request' | 'readAuthData' | 'schoolTime'>
  history: HomeworkMissingHistory
  /** Called when the school has another record, or one has changed. */
  changed: () => void
}) {
  const request = createCheckedHomeworkRequest(connection)

  async function inTime<Answer>(work: (signal: AbortSignal) => Promise<Answer>): Promise<Answer> {
    const end = new AbortController()
    const cancel = clock.after(PATIENCE_MS, () => end.abort())
    try {
      return await work(end.signal)
    } finally {
      cancel()
    }
  }

  /** All that the school has of one day and subject. */
  async function readAll(classId: string, context: HomeworkContext, signal: AbortSignal): Promise<MissingHomework[] | SchoolAnswer> {
    const found: unknown[] = []
    const known = new Set<string>()
    let total = 0
    for (let page = 1; page === 1 || found.length < total; page++) {
      const query = { class_id: classId, limit: PAGE_SIZE, page }
      const answer = await request({ path: '/student-homework', query, classId, signal, failed: '服务器未确认操作成功' })
      if (!answer.success) return answer
      const { data, pagination } = answer.body
      if (!Array.isArray(data)) return refusedAnswer('作业记录格式异常')
      total = number(fields(pagination).total) || 0
      const idOf = (row: unknown) => firstText(row, 'id')
      // A school that knows no pages gives the same one again and again.
      const fresh = data.filter((row) => !known.has(idOf(row)))
      for (const id of fresh.map(idOf).filter(Boolean)) known.add(id)
      found.push(...fresh)
      if (!fresh.length && found.length < total) return refusedAnswer('名单未读取完整，请刷新重试')
    }
    return found
      .flatMap((row) => readMissingHomework(row, classId, connection.schoolTime()) ?? [])
      .filter((record) => isOf(record, context))
  }

  return {
    async submit(entry: unknown): Promise<SchoolAnswer> {
      const context = contextOf(entry)
      const studentId = firstText(entry, 'studentId')
      if (!context) return refusedAnswer(NO_CONTEXT)
      if (!/^\d+$/.test(studentId)) return refusedAnswer('学生系统编号无效，请刷新班级名单后重试')
      const { date, subject } = context
      const { schoolId, classId } = connection.readAuthData() ?? {}
      const body = {
        school_id: schoolId,
        class_id: classId,
        student_id: studentId,
        student_name: firstText(entry, 'name'),
        subject,
        title: `${subject}作业未交`,
        description: `手工登记欠交，期限：${date}`,
        assign_date: date,
        due_date: date,
        operator_code: firstText(entry, 'operatorCode'),
        status: 'overdue',
      }
      const own = firstText(entry, 'classId')
      const failed = '登记失败，服务器没有确认成功'
      const answer = await inTime((signal) => {
        return request({ method: 'POST', path: '/student-homework', body, classId: own, failed, signal })
      })
      if (!answer.success) return inDoubt(answer, '提交结果尚未确认，请先核对记录，避免重复提交')
      history.recordSubmitted(body, firstText(answer.data, 'id') || firstText(answer.body, 'id'))
      changed()
      return answer
    },

    async list(wanted: unknown): Promise<Outcome<{ records: MissingHomework[]; fromLocal: boolean }> | SchoolRefusal> {
      const context = contextOf(wanted)
      if (!context) return failure(NO_CONTEXT)
      const classId = firstText(wanted, 'classId')
      const remembered = () => {
        const records = history.records().filter((record) => record.class_id === classId && isOf(record, context))
        return { success: true, records, fromLocal: true } as const
      }
      if (fields(wanted).localOnly === true) return remembered()
      const found = await inTime((signal) => readAll(classId, context, signal))
      if (Array.isArray(found)) {
        history.reconcileContext(context, found)
        return { success: true, records: found, fromLocal: false }
      }
      if (found.success) throw new Error('An answer without records')
      const isAway = found.cause === 'unreachable' || found.cause === 'unconfirmed' || isRefusalForNow(found)
      return isAway ? remembered() : found
    },

    /** Says that a pupil has handed the homework in late, or that it was never missing. */
    async change(change: unknown): Promise<SchoolAnswer> {
      const context = contextOf(change)
      if (!context) return refusedAnswer(NO_CONTEXT)
      const id = firstText(change, 'id')
      const status = ({ supplement: 'submitted', cancel: 'deleted' } as const)[firstText(change, 'action')]
      if (!status || !/^\d+$/.test(id)) return refusedAnswer('操作无效')
      const classId = firstText(change, 'classId')
      const path = `/student-homework/${id}`
      const failed = '服务器未确认操作成功'
      const answer = await inTime(async (signal) => {
        const now = await request({ path, classId, signal, failed })
        if (!now.success) return notWritten(now)
        const record = readMissingHomework(Array.isArray(now.data) ? now.data[0] : now.data, classId, connection.schoolTime())
        if (!record || !isOf(record, context) || record.status !== 'overdue') return refusedAnswer('该欠交记录已变更，请刷新后重试')
        const body = { status, operator_code: firstText(change, 'operatorCode') }
        return request({ method: 'PUT', path, body, classId, signal, failed })
      })
      if (!answer.success) return inDoubt(answer, '操作结果尚未确认，请刷新统计后核对')
      history.updateStatus(id, status)
      changed()
      return answer
    },
  }
}

function contextOf(wanted: unknown): HomeworkContext | undefined {
  const { date, subject } = fields(wanted)
  return validDate(date) && text(subject) ? { date, subject: text(subject) } : undefined
}

const inDoubt = (answer: SchoolAnswer, message: string): SchoolAnswer =>
  !answer.success && answer.cause === 'unconfirmed' ? { ...answer, message } : answer
