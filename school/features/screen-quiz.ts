/*
 * Runs quizzes that pupils answer at the classroom's screen. Starting one makes a session, keeps
 * it both by its id and as the class's last, and sends the questions to the class. Answers then
 * come in over an open route, which finds the session by its id and the pupil by code, judges the
 * answer, records it, pushes the news to the class and replies with a score. Ending a quiz tells
 * the class and clears what the desk shows.
 */
import { fields, list, text } from '../../app/desktop/shared/read'
import type { ClassId, Ground } from '../ground'
import { ok, refuse } from '../http'
import { LESSON, type SampleQuestion } from '../question-set'

declare module '../ground' {
  interface Features {
    screenQuiz: ReturnType<typeof screenQuiz>
  }
}

/**
 * A pupil's code is this number plus the place in the class's list: the third pupil has 103, and
 * submitting 103 leads back to index 2. Both directions depend on the list keeping its order.
 */
const FIRST_CODE = 101
const POINTS = { first: 5, correct: 2, wrong: 0 }

interface Session {
  id: string
  classId: ClassId | undefined
  title: string
  isRace: boolean
  answers: { student: string; question: string; answer: string; isCorrect: boolean }[]
}

/** Quizzes that pupils answer at the classroom's screen, each with a three-digit code of their own. */
export function screenQuiz({ next, push, routes, openRoutes, pupils, questions, byClass, changed }: Ground) {
  const sessions = new Map<string, Session>()
  const last = byClass(() => ({ session: undefined as Session | undefined }))

  // The numbers are indexes into the lesson, counted from 0, while the ids that come back with
  // answers count from 1.
  function start(numbers: readonly number[], { isRace = false, seconds = 120, title = '课堂答题' } = {}, classId?: ClassId): Session {
    const session: Session = { id: `quiz-${next()}`, classId, title, isRace, answers: [] }
    sessions.set(session.id, session)
    last(classId).session = session
    const settings = { timePerQuestion: seconds, ...(isRace && { answerMode: 'race' }) }
    const details = {
      type: 'desktop_quiz_start',
      sessionId: session.id,
      sessionCode: session.id.slice(-4),
      displayMode: undefined,
      settings,
    }
    questions.send(title, numbers, details, classId)
    changed()
    return session
  }

  openRoutes({
    'POST /api/v2/desktop-quiz/sessions/:id/submit': ({ part, body }) => {
      // An unknown session leaves the pupil undefined too, so the session is checked before the
      // pupil; otherwise a missing quiz would be reported as a wrong code.
      const session = sessions.get(part.id ?? '')
      const { questionId, studentCode, answer } = fields(body)
      const question = LESSON[Number(questionId) - 1]
      const pupil = session && pupils.of(session.classId)[Number(studentCode) - FIRST_CODE]
      if (!session || !question) return refuse(404, '答题已结束')
      if (!pupil) return refuse(400, '操作码不正确，请核对后重试')
      const student = pupil.name
      if (session.answers.some((one) => one.student === student && one.question === text(questionId)))
        return refuse(409, '这道题你已经答过了')
      // Compared as text with what `typed` makes of the answer: 正确 becomes `true`, and
      // `$\frac{3}{4}$` becomes `3/4`.
      const isCorrect = text(answer) === typed(question)
      // Must be worked out before this answer is recorded, or it would find itself among the
      // correct ones and nobody would be first.
      const isFirstCorrect =
        isCorrect && session.isRace && !session.answers.some((one) => one.isCorrect && one.question === text(questionId))
      session.answers.push({ student, question: text(questionId), answer: text(answer), isCorrect })
      // The total counts answers, not pupils: two pupils with three questions each make 6.
      const news = { sessionId: session.id, totalSubmitted: session.answers.length, studentName: student, isCorrect, isFirstCorrect }
      push({ type: 'desktop_quiz_answer', ...news }, session.classId)
      changed()
      const score = isFirstCorrect ? POINTS.first : isCorrect ? POINTS.correct : POINTS.wrong
      return ok({ isCorrect, isFirstCorrect, score, correctAnswer: question.answer })
    },
  })
  routes({
    'POST /api/v2/desktop-quiz/sessions/class-start': ({ classId, body }) => {
      // Ids 1 and 3 become indexes 0 and 2.
      const numbers = list(fields(body).question_ids).map((id) => Number(id) - 1)
      start(numbers, { title: text(fields(body).title) }, classId)
      return ok()
    },
  })

  return {
    onDesk: (classId: number) => ({
      codes: pupils.of(classId).map(({ name }, index) => ({ name, code: String(FIRST_CODE + index) })),
      session: last(classId).session ?? null,
    }),
    start,
    /** Sends questions without a quiz, which the class may begin by itself. */
    offer(numbers: readonly number[], classId?: ClassId): void {
      questions.send('自由答题', numbers, { allowClassStart: true, displayMode: undefined, settings: { displayOnly: false } }, classId)
    },
    end(classId?: ClassId): void {
      // Without a running quiz nothing is pushed, but the desk is still refreshed.
      const { session } = last(classId)
      if (session) push({ type: 'desktop_quiz_end', sessionId: session.id }, classId)
      last(classId).session = undefined
      changed()
    },
  }
}

/** The right answer as a pupil types it at the screen. */
const typed = ({ type, answer }: SampleQuestion) =>
  type === 'truefalse' ? String(answer === '正确') : answer.replace(/^\$\\frac\{(\d+)\}\{(\d+)\}\$$/, '$1/$2')
