import { chinaDate } from '../../app/desktop/shared/china-time'
import type { Ground } from '../ground'
import { ok } from '../http'
import { DAY } from '../sample'

const HOMEWORK = [
  ['语文', '抄写第 12 课生字词，每个写两遍；朗读课文并请家长签字。'],
  ['数学', '练习册第 34 页第 1 至 6 题，应用题写出完整步骤。'],
  ['英语', '听读 Unit 5 单词三遍，背诵对话。'],
] as const

/** What is to be done at home, and who has not. */
export function homework({ now, pupils, routes }: Ground) {
  routes({
    'GET /api/v2/homework': () =>
      ok(
        HOMEWORK.map(([subject, description], index) => ({
          id: index + 1,
          assign_date: chinaDate(now()),
          due_date: chinaDate(now() + DAY),
          status: 'active',
          subject,
          description,
        })),
      ),
    'GET /api/v2/student-homework': ({ classId }) =>
      ok(
        [4, 18, 31].map((index) => ({
          id: index,
          class_id: classId,
          student_id: pupils.at(index, classId).id,
          student_name: pupils.at(index, classId).name,
          subject: '数学',
          title: '数学作业未交',
          description: '手工登记欠交',
          due_date: chinaDate(now()),
          status: 'overdue',
        })),
      ),
  })
}
