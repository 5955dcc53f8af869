import type { Attendance } from '../../attendance/main'
import type { Connection } from '../../connection/main/connection'
import type { SchoolAnswer } from '../../connection/shared/school-answer'
import { type Failure, failure, type Outcome } from '../../desktop/shared/outcome'
import { fields, firstText, list, number, text } from '../../desktop/shared/read'
import type {
  SessionReference,
  SmartAttendanceResultSubmission,
  SnapshotUpload,
  StoredCrop,
  StoredSnapshot,
  StudentCrop,
  Submitted,
} from '../shared/channels'
import { STORED_CROPS } from '../shared/roll-call'

const MEGABYTE = 2 ** 20
const MOST_CROPS = 25

export interface FailureReport extends SessionReference {
  phase: string
  message: string
}

export type SchoolReports = ReturnType<typeof createSchoolReports>

/** Tells a session of the school how its roll call goes and what came out of it. */
export function createSchoolReports({ connection, attendance }: { connection: Connection; attendance: Pick<Attendance, 'registered'> }) {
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

  return {
    heartbeat: (session: SessionReference) =>
      tell(session, 'heartbeat', { body: { classId: text(session.classId) }, timeoutMs: 5000, failed: '智能考勤心跳失败' }).then(plain),

    async submitResults(submission: SmartAttendanceResultSubmission): Promise<Submitted> {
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
