import type { Connection } from '../../connection/main/connection'
import { orThrow, refuse } from '../../desktop/shared/outcome'
import { fields, firstText, isTrue, list, number, text } from '../../desktop/shared/read'
import { readWritten } from '../../question-text/shared/markup'
import type { Questions } from '../../questions/main'
import {
  type BankFacets,
  type BankPage,
  type Choice,
  type LibraryContext,
  type QuizBankQuestion,
  queryFor,
  readOptions,
  semesterOptions,
} from '../../questions/shared/question-library'
import type { LibraryWish, QuizBankQuery, QuizImage } from '../shared/channels'
import type { QuestionImages } from './question-images'

const PUBLIC = '/open-question-library'
const REMEMBERED = 20

export interface QuestionBanksNeeds {
  connection: Pick<Connection, 'request' | 'readAuthData'>
  questions: Pick<Questions, 'library' | 'received' | 'loadPicture'>
  images: QuestionImages
  scopeKey: () => string
}

/** Questions from the school's public bank, its own library, its teachers' and the paper that a teacher has sent. */
export function createQuestionBanks({ connection, questions, images, scopeKey }: QuestionBanksNeeds) {
  const { library, received, loadPicture } = questions
  /** The public questions that were read last, since their pictures are asked for one by one. */
  const known = new Map<string, QuizBankQuestion>()

  /** Gives nothing that was found for one class to the next. */
  async function inClass<Found>(find: () => Promise<Found>): Promise<Found> {
    const key = scopeKey()
    const found = await find()
    return scopeKey() === key ? found : refuse('班级已切换')
  }

  const ask = (path: string, query?: Record<string, string>) =>
    inClass(async () => orThrow(await connection.request({ path: PUBLIC + path, query, timeoutMs: 12_000, failed: '题库读取失败' })).data)

  async function readPublic(id: string): Promise<QuizBankQuestion> {
    if (!/^\d{1,20}$/.test(id)) refuse('题目编号无效')
    const question = readQuestion(await ask(`/questions/${id}`))
    known.delete(id)
    known.set(id, question)
    for (const oldest of [...known.keys()].slice(0, -REMEMBERED)) known.delete(oldest)
    return question
  }

  const readReceived = (id: string) => received.read(id) ?? refuse('该教师题目已撤回或不属于本班')

  /** Keeps a picture that lies at the school with the class's other pictures. */
  async function keep(place: string | undefined, label: string, missing: string): Promise<QuizImage> {
    const key = scopeKey()
    const url = place ? await loadPicture(place) : undefined
    if (!url) refuse(missing)
    return images.store(Buffer.from(url.slice(url.indexOf(',') + 1), 'base64'), label, key, '班级已切换')
  }

  return {
    async catalog(given: unknown): Promise<BankPage> {
      scopeKey()
      const asked = fields(given) as unknown as QuizBankQuery
      const query = { ...asked, cursor: asked.cursor || undefined }
      if (query.library === 'mine') return library.localList({ ...query, library: 'mine' })
      if (query.library === 'school') return library.list({ ...query, library: 'school' })
      if (query.library === 'received') return received.list(query)
      return readPage(await ask('/questions', queryFor(query)))
    },
    async facets(given: unknown): Promise<BankFacets> {
      scopeKey()
      const query = fields(given) as unknown as QuizBankQuery
      if (query.library === 'mine') return library.localFacets({ ...query, library: 'mine' })
      if (query.library === 'school') return library.facets({ ...query, library: 'school' })
      if (query.library === 'received') return received.facets(query)
      const found = fields(await ask('/facets', queryFor(query, true)))
      return {
        subjects: readChoices(found.subjects),
        grades: readChoices(found.grades),
        semesters: semesterOptions(found, text(query.grade)),
        knowledgePoints: readChoices(found.knowledgePoints),
        preferredGrade: text(connection.readAuthData()?.grade),
      }
    },
    async question(given: unknown): Promise<QuizBankQuestion> {
      scopeKey()
      const { id: wanted, local } = fields(given)
      const id = text(wanted)
      if (id.startsWith('classroom:')) return (local === true && (await library.localQuestion(id))) || library.read(id)
      return id.startsWith('received:') ? readReceived(id) : readPublic(id)
    },
    async confirm(given: unknown): Promise<true> {
      scopeKey()
      await library.confirm(text(fields(given).id))
      return true
    },
    async asset(given: unknown): Promise<QuizImage> {
      const key = scopeKey()
      const { id: wanted, index: place } = fields(given)
      const id = text(wanted)
      const index = Number(place)
      if (!Number.isInteger(index) || index < 0 || index > 99) refuse('题目配图编号无效')
      if (id.startsWith('classroom:')) return images.store(await library.asset(id, index), '教师题库配图', key, '班级已切换')
      if (id.startsWith('received:')) return keep(readReceived(id).assets[index]?.privatePath, '教师题目配图', '本班教师配图不可用')
      const question = known.get(id) ?? (await readPublic(id))
      return keep(question.assets[index]?.privatePath, '题库配图', '题库配图暂不可用')
    },
    async libraries(wanted: LibraryWish | undefined): Promise<LibraryContext | { hasMore: boolean }> {
      scopeKey()
      if (wanted?.action === 'status') return library.status()
      if (wanted?.action === 'local-status') return library.personalStatus()
      if (wanted?.action === 'sync-personal') return library.syncPersonal(wanted)
      return refuse('教师登录操作无效')
    },
    reset(): void {
      known.clear()
      library.reset()
    },
  }
}

const readChoices = (given: unknown): Choice[] =>
  list(given).flatMap((row) => {
    const value = firstText(row, 'value') || text(row)
    return value ? { value, label: firstText(row, 'label') || value } : []
  })

/** A question of the public bank, as the school sends it. */
function readQuestion(given: unknown): QuizBankQuestion {
  const question = fields(fields(given).question ?? given)
  const id = firstText(question, 'id')
  const stem = readWritten(firstText(question, 'questionText', 'question_text'), firstText(question, 'questionHtml', 'question_html'))
  return {
    id,
    questionType: firstText(question, 'questionType', 'question_type', 'type'),
    sourceName: '',
    title: firstText(question, 'title'),
    questionText: stem.text,
    questionHtml: stem.html,
    options: readOptions(question.options),
    assets: list(question.assets).flatMap((asset, index) => {
      const type = firstText(asset, 'type') || 'image'
      if (!['image', 'png', 'jpeg'].includes(type)) return []
      return { type: 'image' as const, privatePath: `/api/v2${PUBLIC}/questions/${id}/assets/${index}` }
    }),
    subject: firstText(question, 'subject'),
    grade: firstText(question, 'grade'),
    textbookVolume: firstText(question, 'textbookVolume', 'textbook_volume'),
    knowledgePoints: list(question.knowledgePoints).map((point) => firstText(point, 'label', 'value') || text(point)),
  }
}

function readPage(given: unknown): BankPage {
  const { questions, pagination, nextCursor } = fields(given)
  const cursor = firstText(pagination, 'nextCursor') || text(nextCursor)
  const total = number(fields(pagination).total)
  return {
    questions: list(questions).map(readQuestion),
    pagination: {
      nextCursor: cursor || null,
      hasMore: isTrue(fields(pagination).hasMore) || !!cursor,
      ...(Number.isFinite(total) && { total }),
    },
  }
}
