import type { Ground } from '../ground'
import { ok, refuse } from '../http'
import { optionsOf, PICTURES, PRACTICE, QUESTIONS, TYPED } from '../question-set'

declare module '../ground' {
  interface Features {
    openQuestionLibrary: ReturnType<typeof openQuestionLibrary>
  }
}

const BASE = 'GET /api/v2/open-question-library'
const PAGE = 20
const VOLUME = '三年级上册'

const choice = (value: string) => ({ value, label: value })

/** The bank that is open to all schools. */
export function openQuestionLibrary({ routes }: Ground) {
  const all = [...QUESTIONS, ...PRACTICE, ...TYPED].map((question, index) => ({
    id: index + 1,
    questionType: question.type,
    questionText: question.text,
    questionHtml: question.html?.replace(/<p>\{\w+\}<\/p>/g, ''),
    options: optionsOf(question),
    assets: question.picture ? [{ type: 'image', url: question.picture }] : [],
    subject: '数学',
    grade: '三年级',
    textbookVolume: VOLUME,
    knowledgePoints: [question.point],
  }))

  routes({
    [`${BASE}/questions`]: ({ query }) => {
      const wanted = (name: string, value: string) => !query.get(name) || query.get(name) === value
      const found = all.filter(
        (question) =>
          wanted('questionType', question.questionType) &&
          wanted('subject', question.subject) &&
          wanted('grade', question.grade) &&
          wanted('knowledgePoint', question.knowledgePoints[0] ?? '') &&
          question.questionText.includes(query.get('keyword') ?? ''),
      )
      const from = Number(query.get('cursor')) || 0
      const next = from + PAGE
      const hasMore = found.length > next
      return ok({
        questions: found.slice(from, next),
        pagination: { total: found.length, hasMore, nextCursor: hasMore ? String(next) : null },
      })
    },
    [`${BASE}/facets`]: () =>
      ok({
        subjects: [choice('数学')],
        grades: [choice('三年级')],
        textbookVolumes: [choice(VOLUME)],
        knowledgePoints: [...new Set(all.flatMap(({ knowledgePoints }) => knowledgePoints))].map(choice),
      }),
    [`${BASE}/questions/:id`]: ({ part }) => {
      const question = all.find(({ id }) => String(id) === part.id)
      return question ? ok(question) : refuse(404, '题目不存在')
    },
    [`${BASE}/questions/:id/assets/:index`]: ({ part }) => {
      const picture = PICTURES[all.find(({ id }) => String(id) === part.id)?.assets[Number(part.index)]?.url ?? '']
      return picture ? { headers: { 'Content-Type': 'image/png' }, body: picture } : refuse(404, '没有这张图片')
    },
  })

  return { all: () => all }
}
