import type { ClassId, Ground } from '../ground'
import { refuse } from '../http'
import { digestOf, LESSON, optionsOf, PICTURES, QUESTIONS, type SampleQuestion, TYPED, withPictures } from '../question-set'

declare module '../ground' {
  interface Features {
    questions: ReturnType<typeof questions>
  }
}

const PAPER_ID = 9017
/** A picture's address, as long as those of real schools. */
export const placeOf = (name: string) => `/api/v2/questions/pictures/${name}.png?size=large&amp;copy=2`
const placeInPaper = (name: string) => `/api/v2/teacher-papers/assets/${PAPER_ID}/${digestOf(name)}.png`

/** Makes an option readable that is itself the name of an element, such as `<p>`. */
const named = (option: string) => option.replace(/^<(\w+)>$/, '&lt;$1&gt;')
const markup = ({ text, html, picture, options }: SampleQuestion, place: (name: string) => string) => {
  const beside = picture ? `<p>{${picture}}</p>` : ''
  const choices = optionsOf({ options }).map(({ key, text }) => `<p>${key}．${named(text)}</p>`)
  const written = html ?? `<p>${text}</p>${beside}${choices.join('')}`
  return withPictures(written, place)
}

/** What the class was sent last. */
interface Sent {
  at: number
  title: string
  /** Questions are not kept for a classroom that is away. */
  hasArrived: boolean
  isOver: boolean
}

/** The questions that a teacher puts before the class in a lesson. */
export function questions({ now, next, push, routes, byClass, changed }: Ground) {
  const papers = new Map<string, { version: number; sessionId: string }>()
  const last = byClass(() => ({ sent: undefined as Sent | undefined }))

  function note(title: string, reached: number, classId?: ClassId): void {
    last(classId).sent = { at: now(), title, hasArrived: reached > 0, isOver: false }
    changed()
  }

  routes({
    'GET /api/v2/questions/pictures/:name.png': ({ part }) => picture(PICTURES[part.name ?? '']),
    // An unknown name gets a picture all the same, as where somebody has mixed up the files.
    'GET /api/v2/teacher-papers/assets/:paper/:digest.png': ({ part }) =>
      picture(Object.entries(PICTURES).find(([name]) => digestOf(name) === part.digest)?.[1] ?? PICTURES.garden),
  })

  return {
    onDesk: (classId: number) => last(classId).sent ?? null,
    /** Sends some of the sample's questions, by their numbers. `details` are sent with them: `{ displayDurationSeconds: 60 }`. */
    send(title: string, numbers: readonly number[], details: object = {}, classId?: ClassId) {
      const delivery = next()
      const reached = push(
        {
          type: 'desktop_quiz_sync',
          deliveryId: delivery,
          sessionId: `lesson-${delivery}`,
          title,
          displayMode: 'question_window',
          questions: numbers.flatMap((number) => {
            const question = LESSON[number]
            if (!question) return []
            const { type, text, html, picture, answer, explanation } = question
            return {
              id: number + 1,
              question_type: type,
              question_text: withPictures(text, placeOf),
              question_html: html && markup(question, placeOf),
              options: optionsOf(question).map(({ key, text }) => ({ key, label: withPictures(text, placeOf) })),
              subject: '数学',
              assets: picture ? [placeOf(picture).replace('&amp;', '&')] : [],
              correct_answer: answer,
              explanation: withPictures(explanation ?? '', placeOf),
            }
          }),
          ...details,
        },
        classId,
      )
      note(title, reached, classId)
      return delivery
    },
    /** Ends all that is on view, a whole paper too. */
    end(classId?: ClassId): void {
      push({ type: 'desktop_quiz_end' }, classId)
      const { sent } = last(classId)
      if (sent) sent.isOver = true
      changed()
    },
    /** Sends a whole paper. Sent again, it is a newer version of the same paper. */
    sendPaper(title = '第三单元练习', details: object = {}, classId?: ClassId, set: 'lesson' | 'typed' = 'lesson') {
      const questions = set === 'typed' ? TYPED : QUESTIONS
      const key = `${classId} ${title}`
      const { version, sessionId } = papers.get(key) ?? { version: 0, sessionId: `paper-${next()}` }
      papers.set(key, { version: version + 1, sessionId })
      const reached = push(
        {
          type: 'teacher.paper.sync',
          sequence: next(),
          sessionId,
          paperId: PAPER_ID,
          title: version ? `${title}（第 ${version + 1} 版）` : title,
          metadata: { grade: '三年级', subject: '数学' },
          questions: questions.map((question, index) => ({
            id: index + 1,
            number: index + 1,
            questionType: question.type,
            questionText: question.text,
            questionHtml: markup(question, placeInPaper),
            // Not all schools send the answer with its layout.
            ...(set === 'lesson' && { answerHtml: `<p><b>${question.answer}</b></p><p>${question.explanation ?? ''}</p>` }),
            options: optionsOf(question).map(({ key, text }) => ({ key, text: withPictures(text, placeInPaper) })),
            correctAnswer: question.answer,
            solution: withPictures(question.explanation ?? '', placeInPaper),
            classification: { label: question.point, subject: '数学' },
            issues: index === 4 ? ['配图较小，投屏前请核对'] : [],
          })),
          ...details,
        },
        classId,
      )
      note(title, reached, classId)
    },
  }
}

const picture = (bytes: Buffer | undefined) =>
  bytes ? { headers: { 'Content-Type': 'image/png' }, body: bytes } : refuse(404, '没有这张图片')
