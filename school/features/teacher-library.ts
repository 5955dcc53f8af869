/*
 * Offers a library of uploaded questions to the classroom: its context and subjects, lists in
 * pages, single questions and their pictures. The questions are described once, when the feature
 * is set up, and the routes for the teachers' and for the school's questions page through that
 * same list, one by cursor and the other by offset. Pictures are named by a digest, which the
 * descriptions and the picture route must work out alike.
 */
import type { Ground } from '../ground'
import { ok, refuse } from '../http'
import { digestOf, optionsOf, PICTURES, type SampleQuestion, UPLOADED, withPictures } from '../question-set'
import { HEAD_TEACHER, SCHOOL } from '../sample'

const BASE = 'GET /api/v2/teacher-papers/classroom-library'
const PAPER = { id: 9018, title: '看图说分数', metadata: { subject: '数学', grade: '三年级', volume: '上册', textbookCode: 'm3' } }
const BOOK = { code: 'm3', subject: '数学', grade: '三年级', volume: '上册' }
const PAGE = 20
/** A picture's address, relative to that of its paper. */
const placeOf = (name: string) => `assets/${digestOf(name)}.png`

/** The questions that the class's teachers have uploaded, and those that the school shares. */
export function teacherLibrary({ routes, findClass }: Ground) {
  // Ids count from 1 in the order of the uploads. Texts and options have their picture marks
  // replaced by addresses relative to the paper.
  const describe = (question: SampleQuestion, index: number) => ({
    id: index + 1,
    position: index + 1,
    paperId: PAPER.id,
    paperVolume: '上册',
    uploadedAt: '2026-09-01T08:00:00Z',
    classification: { knowledgePoints: [question.point] },
    systemDraft: {
      questionType: question.type,
      questionText: question.text,
      questionHtml: withPictures(
        question.html ?? `<p>${question.text}</p>${question.picture ? `<p>{${question.picture}}</p>` : ''}`,
        placeOf,
      ),
      options: optionsOf(question).map(({ key, text }) => ({ key, text, html: withPictures(text, placeOf) })),
      textbookCode: 'm3',
      correctAnswer: question.answer,
      solution: question.explanation,
    },
  })
  const all = UPLOADED.map(describe)

  routes({
    [`${BASE}/context`]: ({ classId }) =>
      ok({
        classId,
        schoolId: SCHOOL.id,
        schoolName: SCHOOL.name,
        className: findClass(classId).name,
        teachers: [{ id: HEAD_TEACHER.id, name: HEAD_TEACHER.name }],
      }),
    [`${BASE}/taxonomy`]: () => ok({ books: [BOOK], points: [{ textbook_code: 'm3', title: '分数的初步认识' }], pointsLimited: false }),
    [`${BASE}/questions`]: ({ query }) => {
      // The cursor is the last id already seen, so ids have to rise along the list. Without a
      // cursor it counts as 0 and the list starts at the beginning.
      const left = all.filter(({ id }) => id > Number(query.get('cursor')))
      const page = left.slice(0, PAGE)
      // With 45 questions the cursors are 20, then 40, then empty for the last five. Exactly one
      // full page left also gives an empty cursor.
      return ok({ questions: page, nextCursor: left.length > PAGE ? String(page[page.length - 1]?.id) : '' })
    },
    // The single paper is listed until the cursor reaches its id; then the empty list ends the
    // paging.
    [`${BASE}/school-papers`]: ({ query }) => ok({ papers: Number(query.get('cursor')) < PAPER.id ? [{ id: PAPER.id }] : [] }),
    [`${BASE}/school-questions`]: ({ query }) => {
      const offset = Number(query.get('offset'))
      // Here 0 marks the end: 45 questions give 20, 40 and then 0.
      return ok({ paper: PAPER, questions: all.slice(offset, offset + PAGE), nextOffset: offset + PAGE < all.length ? offset + PAGE : 0 })
    },
    [`${BASE}/question`]: ({ query }) => {
      const question = all.find(({ id }) => String(id) === query.get('questionId'))
      return question ? ok({ question, paper: PAPER, classroomTeacherId: HEAD_TEACHER.id }) : refuse(404, '题目已经删除')
    },
    [`${BASE}/assets/:paper/:digest.png`]: ({ part }) => {
      // A digest cannot be turned back into a name, so each picture's name is digested until one
      // matches.
      const [, bytes] = Object.entries(PICTURES).find(([name]) => digestOf(name) === part.digest) ?? []
      return bytes ? { headers: { 'Content-Type': 'image/png' }, body: bytes } : refuse(404, '没有这张图片')
    },
  })
}
