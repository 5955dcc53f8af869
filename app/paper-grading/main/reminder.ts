import type { Fields } from '../../desktop/shared/read'
import { firstText, text } from '../../desktop/shared/read'
import type { GradingOpening } from '../shared/channels'

/** One that comes later would surprise another lesson. */
const TIMELY_MS = 300_000

export interface ReminderAnswer {
  success: boolean
  message: string
  appId?: 'paper_grading'
}

/** A teacher asks from afar for the class's papers. The page comes up; those in the classroom begin. */
export async function openPaperGradingReminder(
  { classId, schoolId, issuedAt }: Fields,
  auth: unknown,
  popup: (opening: GradingOpening) => unknown,
  now: number,
): Promise<ReminderAnswer> {
  const ownClass = firstText(auth, 'classId')
  const ownSchool = firstText(auth, 'schoolId')
  if (!ownClass || !firstText(auth, 'sessionToken', 'token')) return { success: false, message: '请先登录教室班级' }
  if (text(classId) !== ownClass || (ownSchool && text(schoolId) !== ownSchool))
    return { success: false, message: '收作业指令不属于当前班级' }
  if (typeof issuedAt !== 'number' || !(Math.abs(now - issuedAt) <= TIMELY_MS))
    return { success: false, message: '收作业提醒已过期，请重新发送' }
  await popup({ view: 'capture', classId: ownClass, reminder: true })
  return { success: true, appId: 'paper_grading', message: '收作业页面已弹出，等待本机启动拍照' }
}
