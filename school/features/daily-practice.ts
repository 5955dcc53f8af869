import { chinaDate } from '../../app/desktop/shared/china-time'
import { fields, firstText, list, number, text } from '../../app/desktop/shared/read'
import { isBlank } from '../../app/question-text/shared/markup'
import { sameAnswer } from '../../app/questions/shared/daily-practice'
import type { Ground } from '../ground'
import { ok, refuse } from '../http'
import { AS_TYPED, optionsOf, PRACTICE, QUESTIONS, type SampleQuestion, TYPED, UPLOADED, withPictures } from '../question-set'
import { placeOf } from './questions'

const SUBJECTS = ['数学', '语文', '英语']
const POINTS_EACH = 1

interface Pack {
  id: string
  classId: number
  mode: string
  /** The questions, with the ids by which the class knows them. */
  questions: { id: string; question: SampleQuestion }[]
  /** What each pupil's first attempt has come to. */
  attempts: Map<string, object>
}

/** The text of a question, or the layout of one that was typed as it is, where it has any. */
const stemOf = ({ point, html = '', text }: SampleQuestion) => (point === AS_TYPED && !isBlank(html) ? html : text)

/** What a class practises with every day. */
export function dailyPractice({ snapshots, routes, next, now, pupils, points }: Ground) {
  const packs = new Map<string, Pack>()
  /** Results by the keys that came with the answers: what comes twice counts once. */
  const results = new Map<string, object>()

  snapshots({
    dailyCatalog: () => ({
      data: {
        suggestedGrade: '三年级',
        grades: [{ value: '三年级', count: 60, total: 72 }],
        subjects: SUBJECTS.map((value) => ({ value, count: 20, total: 24 })),
        availability: SUBJECTS.map((value) => ({ value, grade: '三年级', subject: value, count: 20, total: 24 })),
        knowledgePoints: [
          { value: '分数的初步认识', grade: '三年级', subject: '数学', count: 24, total: 25 },
          { value: AS_TYPED, grade: '三年级', subject: '数学', count: TYPED.length, total: TYPED.length },
          { value: '长方形的面积', grade: '三年级', subject: '数学', count: 0, total: 1 },
        ],
        difficulties: [{ value: 'easy' }, { value: 'medium' }, { value: 'hard' }],
      },
    }),
  })

  const keep = (pack: Omit<Pack, 'id' | 'attempts'>): Pack => {
    const kept = { ...pack, id: `${next()}`, attempts: new Map() }
    packs.set(kept.id, kept)
    return kept
  }

  routes({
    'POST /api/v2/daily-challenge/packs': ({ body, classId }) => {
      const { mode, grade, subject, knowledgePoint, questionCount } = fields(body)
      const count = number(questionCount)
      // Open questions are there for practice only, since no machine can score them.
      const fromLesson = QUESTIONS.filter(({ type }) => mode === 'practice' || type !== 'open_ended')
      const questions = [...fromLesson, ...PRACTICE, ...TYPED]
        .filter(({ point }) => !knowledgePoint || point === knowledgePoint)
        .slice(0, count)
        .map((question, index) => ({ id: `q${index + 1}`, question }))
      const pack = keep({ classId, mode: text(mode), questions })
      return ok({
        id: pack.id,
        ...{ mode, grade, subject, knowledgePoint },
        questionCount: questions.length,
        date: chinaDate(now()),
        questions: questions.map(({ id, question }) => ({
          id,
          questionType: question.type,
          difficulty: 'medium',
          questionText: withPictures(stemOf(question), placeOf),
          options: optionsOf(question).map(({ key, text }) => ({ key, label: withPictures(text, placeOf) })),
          assets: question.picture ? [`/api/v2/questions/pictures/${question.picture}.png`] : [],
        })),
      })
    },

    'POST /api/v2/daily-challenge/packs/:pack/attempts': ({ part, body, classId }) => {
      const pack = packs.get(part.pack ?? '')
      if (pack?.classId !== classId) return refuse(404, '题组已过期，请重新生成')
      const studentId = firstText(body, 'studentId')
      const idempotencyKey = firstText(body, 'idempotencyKey')
      const before = results.get(idempotencyKey) ?? (studentId && pack.attempts.get(studentId))
      if (before) return ok({ ...before, reused: true })
      const answers = list(fields(body).answers)
      const isScored = pack.mode !== 'practice'
      const details = pack.questions.map(({ id, question }) => {
        const given = fields(answers.find((answer) => firstText(answer, 'questionId') === id)).answer
        const answer = question.type === 'truefalse' ? String(question.answer === '正确') : question.answer
        const correct = isScored ? sameAnswer(Array.isArray(given) ? given.map(text) : text(given), answer) : null
        return {
          questionId: id,
          scorable: isScored,
          correct,
          correctAnswer: question.answer,
          solution: withPictures(question.explanation ?? '', placeOf),
        }
      })
      const correctCount = details.filter(({ correct }) => correct).length
      const pupil = isScored && pupils.of(classId).find(({ id }) => String(id) === studentId)
      const pointsAwarded = pupil ? correctCount * POINTS_EACH : 0
      if (pupil && pointsAwarded) points.give(pupil.name, pointsAwarded, classId)
      const result = { correctCount, scorableCount: isScored ? details.length : 0, pointsAwarded, details }
      pack.attempts.set(studentId, result)
      results.set(idempotencyKey, result)
      return ok({ ...result, reused: false })
    },

    'POST /api/v2/daily-challenge/teacher-packs': ({ body, classId }) => {
      const questions = list(fields(body).questions).flatMap((named) => {
        const id = firstText(named, 'questionId')
        const question = UPLOADED[Number(id) - 1]
        return question ? [{ id, question }] : []
      })
      const { id } = keep({ classId, mode: firstText(body, 'mode'), questions })
      return ok({ id, source: { kind: 'teacher' }, questions: questions.map(({ id }) => ({ id })) })
    },
  })
}
