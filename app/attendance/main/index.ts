import type { ClassData } from '../../class-data/main'
import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import { firstText, text } from '../../desktop/shared/read'
import { createAttendanceHistory } from './attendance-history'

/** Who is here: registered by a teacher at the board, and what the school has on record. */
export function createAttendance(
  { channels, senders }: Core,
  { connection, classData }: { connection: Connection; classData: Pick<ClassData, 'on'> },
): void {
  const history = createAttendanceHistory({ connection })
  const isAttendancePage = senders.page('attendance')

  channels.answer('submit-attendance', isAttendancePage, async (record) => {
    const auth = connection.readAuthData()
    // The records of one class must not end up with another that logs in meanwhile.
    if (firstText(record, 'class_id') !== text(auth?.classId)) {
      return { success: false, message: '班级已切换', data: undefined, status: 0, cause: 'left' }
    }
    const school = firstText(auth, 'schoolId') ? { school_id: auth?.schoolId } : {}
    const answer = await connection.request({
      method: 'POST',
      path: '/attendance/record',
      body: { ...school, ...record, class_id: auth?.classId },
      failed: '提交考勤失败',
    })
    history.invalidate()
    return answer
  })
  channels.answer('get-attendance-history', isAttendancePage, history.read, () => ({ success: false, message: '无权读取考勤记录' }))

  classData.on('changed', (modules) => {
    if (modules.includes('attendanceToday')) history.invalidate()
  })
  connection.onLogin('left', history.invalidate)
}
