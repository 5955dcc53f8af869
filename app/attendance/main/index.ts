import type { ClassData } from '../../class-data/main'
import type { Confirmations } from '../../confirmations/main'
import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import { failure } from '../../desktop/shared/outcome'
import type { Registrations } from '../../registration/main'
import { rows } from '../shared/attendance-roster'
import { type DayPart, recordsNow } from '../shared/records-now'
import { createAttendanceHistory } from './attendance-history'
import { createScheduledAttendance } from './scheduled-attendance'

/** Who is here: registered by a teacher at the board, and what the school has on record. */
export function createAttendance(
  core: Core,
  needs: {
    connection: Connection
    classData: Pick<ClassData, 'on' | 'read' | 'ensure' | 'isBreak' | 'nextLesson'>
    confirmations: Confirmations
    registrations: Registrations
  },
) {
  const { channels, senders } = core
  const { connection, classData, registrations } = needs
  const history = createAttendanceHistory({ connection, clock: core.clock })
  const isAttendancePage = senders.page('attendance')

  const submit = registrations.at('/attendance/record', { what: '考勤', failed: '提交考勤失败' })
  channels.answer('submit-attendance', isAttendancePage, (list, speaker) => submit(list, speaker).finally(history.invalidate))
  channels.answer('get-attendance-history', isAttendancePage, history.read, () => failure('无权读取考勤记录'))

  /**
   * The school's records that count in a part of a day, as of `at`. If the school cannot be asked, `isComplete` is false: then it is
   * only known who is on leave. `isAway`: it may say it a little later.
   */
  async function recordsIn(classId: string, time: DayPart, at = connection.schoolTime()) {
    const [day, periods] = await Promise.all([history.readDay(classId, time.date), readPeriods()])
    const overview = classData.read('attendanceToday').data?.data
    const records = recordsNow(day.success ? day.records : [], { overview, periods, time, now: at })
    return { records, isComplete: day.success, isAway: !day.success && day.isAway === true }
  }

  /** Reads the school's bells. Those that this PC has are good enough: nobody waits for a school that cannot be reached. */
  async function readPeriods(): Promise<readonly unknown[]> {
    if (!classData.read('periods').data) {
      await classData.ensure(['periods']).catch((error) => console.warn('[attendance] the bells are not known:', error))
    }
    return rows(classData.read('periods').data)
  }

  classData.on('changed', (modules) => {
    if (modules.includes('attendanceToday')) history.invalidate()
  })
  connection.onLogin('left', history.invalidate)

  const sheets = createScheduledAttendance(core, { ...needs, history })

  return {
    /** Call when somebody else has registered pupils: what was read of the school's records is out of date. */
    registered: history.invalidate,
    recordsIn,
    sheets,
  }
}

export type Attendance = ReturnType<typeof createAttendance>
