import { type Fields, fields, list, number, text } from '../../app/desktop/shared/read'
import type { ClassId, Ground } from '../ground'
import { ok, type Reply, refuse } from '../http'
import { SCHOOL } from '../sample'

declare module '../ground' {
  interface Features {
    paperGrading: ReturnType<typeof paperGrading>
  }
}

/** How the school's model judges a photographed paper. */
export const GRADINGS = {
  good: '批得很好',
  unsure: '拿不准',
  beyond: '分数超出满分',
  refuses: '不收图片',
  busy: '忙不过来',
  silent: '没有回答',
} as const

/** What teachers have of a pupil's paper. */
interface Paper {
  id: number
  version: number
  localId: string
  studentId: number
  task: Fields
  analysis: Fields | null
  image: string
  status: string
  review: Fields | null
  publishedAt: string | null
}

/** Scores that papers get in turn; a full one is among them. */
const SCORES = [10, 8, 10, 6]

const mark = (questionNo: string, top: number, isRight: boolean, feedback: string) => ({
  questionNo,
  box: [80, top, 840, 200],
  verdict: isRight ? 'correct' : 'incorrect',
  feedback,
  circles: isRight ? [] : [[420, top + 70, 260, 90]],
})

/** Papers that classes have photographed, and the model that judges them. */
export function paperGrading({ now, next, byClass, findClass, pupils, broadcasts, models, routes, openRoutes, changed }: Ground) {
  const papersOf = byClass(() => [] as Paper[])
  let way: keyof typeof GRADINGS = 'good'
  let count = 0

  models.judge('classroom-grading', ({ messages }): Reply | Promise<Reply> => {
    if (way === 'silent') return new Promise(() => {})
    if (way === 'busy') return refuse(429, '请求太多，请稍后再试')
    if (way === 'refuses') return refuse(400, 'this model does not support image input')
    const [words] = list(fields(list(messages)[1]).content)
    const maxScore = number(fields(parse(text(fields(words).text))).maxScore) || 10
    const share = (SCORES[count++ % SCORES.length] ?? 10) / 10
    const answer = {
      recognizedIdentity: {},
      questionText: '1. 把一张纸平均分成 $8$ 份，涂色 $3$ 份，涂色部分是几分之几？\n2. 计算 $\\frac{3}{8}+\\frac{2}{8}$。',
      questionOptions: [],
      transcription: share === 1 ? '1. 3/8\n2. 5/8' : '1. 3/8\n2. 5/16',
      answer: '$\\frac{3}{8}$，$\\frac{5}{8}$',
      score: way === 'unsure' ? null : way === 'beyond' ? maxScore + 1 : Math.round(maxScore * share),
      uncertain: way === 'unsure',
      feedback: `示例评语：${way === 'unsure' ? '第 2 题字迹不清，请老师核对。' : share === 1 ? '全部正确，书写工整。' : '同分母分数相加，分母不变，只加分子。'}`,
      steps: ['分母相同，分子相加：$3+2=5$。'],
      annotations: [mark('1', 180, true, '正确'), mark('2', 460, share === 1, share === 1 ? '正确' : '分母不应相加')],
    }
    const usage = { prompt_tokens: 1840, completion_tokens: 260, total_tokens: 2100 }
    return { body: { success: true, content: JSON.stringify(answer), usage } }
  })

  routes({
    'GET /api/v2/paper-grading/capabilities': () => ok({ supported: true, annotations: true }),
    'POST /api/v2/paper-grading/submissions': ({ classId, body }) => {
      const { localId, studentId, task, analysis, image } = fields(body)
      const papers = papersOf(classId)
      const known = papers.find((paper) => paper.localId === localId)
      // Sent again, since its first answer was lost.
      if (known) return ok({ id: known.id, version: known.version })
      if (!pupils.of(classId).some(({ id }) => String(id) === text(studentId))) return refuse(404, '班里没有这位同学')
      const judged = analysis ? fields(analysis) : null
      const status = !judged ? 'awaiting_teacher' : judged.uncertain ? 'pending_review' : 'ai_graded'
      const paper: Paper = {
        ...{ id: next(), version: 1, localId: text(localId), studentId: number(studentId), task: fields(task), analysis: judged },
        ...{ image: text(image), status, review: null, publishedAt: null },
      }
      papers.unshift(paper)
      changed()
      return ok({ id: paper.id, version: paper.version })
    },
    'GET /api/v2/paper-grading/sync': ({ classId, query }) => {
      const ids = (query.get('ids') ?? '').split(',')
      const items = papersOf(classId).filter(({ id }) => ids.includes(String(id)))
      return ok({ items: items.map(({ image: _, ...item }) => item) })
    },
  })
  openRoutes({
    'GET /desk-papers/:classId/:id': ({ part }) => {
      const paper = papersOf(part.classId).find(({ id }) => String(id) === part.id)
      const [head = '', photo = ''] = paper?.image.split(',') ?? []
      const headers = { 'Content-Type': head.includes('png') ? 'image/png' : 'image/jpeg' }
      return paper ? { headers, body: Buffer.from(photo, 'base64') } : refuse(404, '没有这份作业')
    },
  })

  function change(id: number, classId: ClassId | undefined, news: Partial<Paper>): void {
    const paper = papersOf(classId).find((each) => each.id === id)
    if (!paper) throw new Error('没有这份作业')
    Object.assign(paper, news, { version: paper.version + 1 })
    changed()
  }

  return {
    onDesk: (classId: number) => ({
      way,
      papers: papersOf(classId).map(({ id, studentId, task, analysis, status, review, publishedAt }) => ({
        id,
        name: pupils.of(classId).find((pupil) => pupil.id === studentId)?.name ?? '',
        title: text(task.title),
        maxScore: number(task.maxScore),
        status,
        score: review ? number(review.score) : analysis ? number(analysis.score) : null,
        feedback: text(review?.feedback ?? analysis?.feedback),
        marks: list(review?.annotations ?? analysis?.annotations),
        isReviewed: review !== null,
        isPublished: publishedAt !== null,
      })),
    }),
    /** Chooses how the model judges from the next paper on. */
    judge(next: keyof typeof GRADINGS) {
      way = next
      changed()
    },
    /** Keeps a teacher's review of a paper, which the classroom reads later. */
    review: (id: number, review: { score: number; feedback: string }, classId?: ClassId) =>
      change(id, classId, { review: { ...review, at: new Date(now()).toISOString() }, status: 'confirmed' }),
    /** Shows a paper to the pupil's parents. */
    publish: (id: number, classId?: ClassId) => change(id, classId, { publishedAt: new Date(now()).toISOString() }),
    /** Asks the class to hand its papers in. */
    remind(classId?: ClassId) {
      const instructions = { appId: 'paper_grading', classId: findClass(classId).id, schoolId: SCHOOL.id, issuedAt: now() }
      return broadcasts.command('launch_app', instructions, { classId })
    },
  }
}

function parse(json: string): unknown {
  try {
    return JSON.parse(json)
  } catch {
    return undefined
  }
}
