import type { QuizActivity } from './quiz'

const HEADER = ['课堂', '题号', '设备', '使用人员', '答案', '标准答案', '结果', '时间']

const TIME = {
  timeZone: 'Asia/Shanghai',
  year: 'numeric',
  month: 'numeric',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
  hourCycle: 'h23',
} as const

/** An activity as a table for spreadsheet programs, a row for everybody who was expected to answer. */
export function quizCsv({ title, questions }: QuizActivity): string {
  const timeFormat = new Intl.DateTimeFormat('zh-CN', TIME)
  const rows = questions.flatMap(({ number, participants, answers, correctAnswer }) =>
    participants.map(({ id, name, person }) => {
      const given = answers[id]
      const result = correctAnswer && given ? (given.answer === correctAnswer ? '正确' : '错误') : ''
      return [title, number, name, person, given?.answer ?? '未答', correctAnswer, result, given ? timeFormat.format(given.receivedAt) : '']
    }),
  )
  return `\uFEFF${[HEADER, ...rows].map((row) => row.map(field).join(',')).join('\r\n')}`
}

/** What looks like a formula would be taken for one. */
const field = (value: string) => `"${value.replace(/^[=+@-]/, "'$&").replaceAll('"', '""')}"`
