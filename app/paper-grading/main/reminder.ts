import { isTimely } from '../../connection/shared/timely'
import { failure } from '../../desktop/shared/outcome'
import type { Fields } from '../../desktop/shared/read'
import { firstText, text } from '../../desktop/shared/read'
import type { GradingOpening } from '../shared/channels'

export interface ReminderAnswer {
  success: boolean
  message: string
  appId?: 'paper_grading'
}

/** Opens the grading page when a teacher elsewhere asks for the class's papers. Those in the classroom start the collection. */
export async function openPaperGradingReminder(
  { classId, schoolId, issuedAt }: Fields,
  auth: unknown,
  popup: (opening: GradingOpening) => unknown,
  schoolTime: number,
): Promise<ReminderAnswer> {
  const ownClass = firstText(auth, 'classId')
  const ownSchool = firstText(auth, 'schoolId')
  if (!ownClass || !firstText(auth, 'sessionToken', 'token')) return failure('请先登录教室班级')
  if (text(classId) !== ownClass || (ownSchool && text(schoolId) !== ownSchool)) return failure('收作业指令不属于当前班级')
  if (!isTimely(issuedAt, schoolTime)) return failure('收作业提醒已过期，请重新发送')
  await popup({ view: 'capture', classId: ownClass, reminder: true })
  return { success: true, appId: 'paper_grading', message: '收作业页面已弹出，等待本机启动拍照' }
}
