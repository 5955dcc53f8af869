import type { Attendance } from '../../attendance/main'
import type { Connection } from '../../connection/main/connection'
import type { SchoolAnswer } from '../../connection/shared/school-answer'
import type { Requests } from '../../desktop/shared/channels'
import { chinaDate, chinaDateTime } from '../../desktop/shared/china-time'
import { type Failure, failure, type Outcome } from '../../desktop/shared/outcome'
import { fields, firstText, list, number, text } from '../../desktop/shared/read'
import type { Registrations } from '../../registration/main'
import type {
  SessionReference,
  SmartAttendanceResultSubmission,
  SnapshotUpload,
  StoredCrop,
  StoredSnapshot,
  StudentCrop,
} from '../shared/channels'
import { STORED_CROPS } from '../shared/roll-call'

const MEGABYTE = 2 ** 20
const MOST_CROPS = 25

export interface FailureReport extends SessionReference {
  phase: string
  message: string
}

type Submitted = ReturnType<Requests['smart-attendance-submit-results']>

export type SchoolReports = ReturnType<typeof createSchoolReports>

/** Tells the school how a roll call goes and what came out of it. */
export function createSchoolReports({
  connection,
  registrations,
  attendance,
}: {
  connection: Connection
  registrations: Pick<Registrations, 'registerAll'>
  attendance: Pick<Attendance, 'registered'>
}) {
  /** Tells the school's session something, unless another class is logged in by now: the page may have outlived its class's login. */
  async function tell(
    { sessionId, classId }: SessionReference,
    route: string,
    { missing = '缺少会话ID', ...request }: Omit<Parameters<Connection['request']>[0], 'path'> & { missing?: string },
  ): Promise<SchoolAnswer | Failure> {
    if (!text(sessionId)) return failure(missing)
    const path = `/smart-attendance/sessions/${encodeURIComponent(text(sessionId))}/${route}`
    return connection.request({ method: 'POST', path, classId, ...request })
  }

  /** Without a session of the school, whoever was found gets an attendance record of today. */
  async function recordEach(submission: SmartAttendanceResultSubmission): Promise<Submitted> {
    const at = submission.takenAt ?? connection.schoolTime()
    const results = list(submission.results).map(fields)
    const confirmed = results.filter(({ studentId, status }) => text(studentId) && text(status) && status !== 'unknown')
    const entry = {
      class_id: text(submission.classId),
      session_type: text(submission.sessionType) || 'manual',
      operator_code: text(submission.operatorCode) || 'desktop',
      attendance_date: chinaDate(at),
      attendance_time: chinaDateTime(at).slice(-8),
    }
    const pupils = confirmed.map(({ studentId, studentName }) => ({ id: text(studentId), name: text(studentName), studentId }))
    const registered = await registrations.registerAll(pupils, {
      what: '智能考勤',
      register(pupil) {
        const { status, remarks } = confirmed.find(({ studentId }) => text(studentId) === pupil.id) ?? {}
        const record = { ...entry, student_id: pupil.studentId, student_name: pupil.name, status, remarks: text(remarks) || null }
        return connection.register('/attendance/record', record, '提交智能考勤失败')
      },
    })
    attendance.registered()
    if (!registered) return failure('班级已切换')
    const { stored, left, reason } = registered
    if (left.length) {
      const message = `已提交 ${stored} 条，${left.length} 人未登记：${left.map(({ name }) => name).join('、')}（${reason}）`
      return { ...failure(message), left: left.map(({ id }) => id) }
    }
    const skipped = results.length - confirmed.length
    const message = `手动考勤已提交 ${stored} 条${skipped ? `，跳过 ${skipped} 条未确认记录` : ''}`
    return { success: true, saved: stored, message, left: [] }
  }

  return {
    heartbeat: (session: SessionReference) =>
      tell(session, 'heartbeat', { body: { classId: text(session.classId) }, timeoutMs: 5000, failed: '智能考勤心跳失败' }).then(plain),

    async submitResults(submission: SmartAttendanceResultSubmission): Promise<Submitted> {
      if (!text(submission.sessionId)) return recordEach(submission)
      const answer = await tell(submission, 'results', {
        failed: '提交智能考勤失败',
        body: {
          classId: text(submission.classId),
          teacherName: text(submission.teacherName),
          results: list(submission.results),
          summary: fields(submission.summary),
          finalize: submission.finalize,
          reviewRequired: submission.reviewRequired,
          progressOnly: submission.progressOnly === true,
        },
      })
      attendance.registered()
      return answer.success ? { ...plain(answer), success: true, saved: number(fields(answer.data).saved) || 0 } : failure(answer.message)
    },

    /** Tells the school that an automatic roll call has failed, because nobody is beside it who could see that. */
    reportFailure: ({ phase, message, ...session }: FailureReport) =>
      tell(session, 'fail', {
        timeoutMs: 8000,
        failed: '智能考勤失败状态上报失败',
        body: {
          classId: text(session.classId),
          phase: text(phase) || 'desktop_auto',
          message: text(message) || '智能考勤自动模式执行失败',
        },
      }).then(plain),

    async uploadSnapshot({ imageBase64, ...snapshot }: SnapshotUpload): Promise<Outcome<StoredSnapshot>> {
      if (text(snapshot.sessionId) && !imageBase64) return failure('缺少快照图片')
      if (isLarger(25, [imageBase64])) return failure('照片太大，无法上传')
      const answer = await tell(snapshot, 'snapshot', {
        timeoutMs: 60_000,
        failed: '上传智能考勤快照失败',
        body: {
          imageBase64,
          mimeType: 'image/jpeg',
          capturedAt: text(snapshot.capturedAt),
          evidenceFrame: snapshot.evidenceFrame === true,
          completeSnapshot: snapshot.completeSnapshot === true,
          imageKind: snapshot.annotated === true ? 'annotated' : '',
          annotated: snapshot.annotated === true,
        },
      })
      if (!answer.success) return failure(answer.message)
      const { bytes, evidenceFrame } = fields(answer.data)
      return {
        success: true,
        url: firstText(answer.data, 'url'),
        bytes: number(bytes) || 0,
        capturedAt: firstText(answer.data, 'capturedAt'),
        expiresAt: firstText(answer.data, 'expiresAt'),
        evidenceFrame: evidenceFrame === true,
      }
    },

    async uploadCrops(batch: SessionReference & { crops: readonly StudentCrop[] }): Promise<Outcome<{ uploaded: StoredCrop[] }>> {
      const crops = list(batch.crops).slice(0, MOST_CROPS)
      if (text(batch.sessionId) && crops.length === 0) return failure('没有可上传的学生现场切片')
      if (
        isLarger(
          10,
          crops.map((crop) => fields(crop).imageBase64),
        )
      )
        return failure('学生现场切片太大，无法上传')
      const answer = await tell(batch, 'crops', {
        missing: '缺少考勤会话ID',
        timeoutMs: 30_000,
        failed: '上传学生现场切片失败',
        body: { crops },
      })
      if (!answer.success) return failure(answer.message)
      return { success: true, uploaded: list(fields(answer.data).uploaded).flatMap(storedCrop) }
    },
  }
}

/** Reads where the school has stored a picture. Only addresses in the school's own folder count. */
function storedCrop(said: unknown): StoredCrop[] {
  const url = firstText(said, 'url')
  if (!url.startsWith(STORED_CROPS)) return []
  const studentId = firstText(said, 'studentId', 'student_id')
  return [{ studentId, url, capturedAt: firstText(said, 'capturedAt'), croppedAt: firstText(said, 'croppedAt') }]
}

const isLarger = (megabytes: number, pictures: readonly unknown[]) =>
  pictures.reduce<number>((sum, picture) => sum + String(picture ?? '').length, 0) > megabytes * MEGABYTE

const plain = ({ success, message }: { success: boolean; message: string }): Outcome => ({ success, message })
