import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createReceivedQuestionLibrary, matches, normalizeQuestion, previewText, queryFor, semesterOptions } from './question-library'

const hash = 'a'.repeat(64)
const place = `/api/v2/teacher-papers/assets/7/${hash}.png`

test("a teacher's question stands in its library with its pictures and its place in the textbooks", () => {
  const question = {
    questionType: 'multiple_choice',
    classification: { knowledgePoints: ['乘法'] },
    systemDraft: {
      questionType: 'single',
      questionHtml: `<img src="assets/${hash}.png">几个？`,
      questionText: 'How many?',
      options: [{ key: 'A', text: '三', html: `<img src="${place}">` }, { text: '四' }],
      textbookCode: 'm3',
      knowledgePoints: ['乘法', '除法'],
    },
  }
  const known = normalizeQuestion(question, { id: 7, metadata: { grade: '三年级' } }, [{ code: 'm3', subject: '数学', volume: '上册' }])
  const { title, assets, subject, grade, textbookVolume, knowledgePoints } = known
  assert.deepEqual(
    [title, assets, subject, grade, textbookVolume, knowledgePoints],
    ['教师题目', [{ type: 'image', privatePath: place }], '数学', '三年级', '上册', ['乘法', '除法']],
  )
  assert.deepEqual(
    known.options.map(({ key }) => key),
    ['A', 'B'],
  )
  const listed = { ...known, id: '', sourceName: '' }
  assert.ok(matches(listed, { subject: '数学', knowledgePoint: '除法', keyword: 'how' }))
  for (const filters of [{ grade: '四年级' }, { keyword: 'who' }, { knowledgePoint: '加法' }]) assert.ok(!matches(listed, filters))
  assert.ok(!matches({ ...listed, questionType: 'multiple_choice' }, {}))
  assert.ok(!matches({ ...listed, options: listed.options.slice(1) }, {}))
})

test('the paper that was sent last is a library too', () => {
  const ask = (id: number, questionType: string, options = ['一', '二']) => ({
    id,
    questionType,
    questionText: `第${id}题 abc`,
    options: options.map((text) => ({ text })),
  })
  const questions = [ask(1, 'multiple'), ask(2, 'single', ['一']), ask(3, 'judge', []), ask(4, 'fill')]
  const paper = { sessionId: 's', questions: [...questions, ...Array.from({ length: 30 }, (_, index) => ask(index + 10, 'single'))] }
  const library = createReceivedQuestionLibrary(() => paper)
  const first = library.list({ keyword: 'abc', cursor: 'x' })
  assert.deepEqual(
    first.questions.slice(0, 3).map(({ id }) => id),
    ['received:s:1', 'received:s:3', 'received:s:10'],
  )
  assert.deepEqual(first.pagination, { total: 32, hasMore: true, nextCursor: '20' })
  assert.equal(library.list({ cursor: '20' }).questions.length, 12)
  assert.equal(library.list({ keyword: 'ABC' }).questions.length, 0)
  assert.equal(library.read('received:s:3')?.questionType, 'judge')
  assert.deepEqual(createReceivedQuestionLibrary(() => ({ questions })).questions(), [])
})

test('the public library is asked and shown by its own rules', () => {
  assert.deepEqual(queryFor({ questionType: 'judge', keyword: 'x'.repeat(150), cursor: ' ' }), {
    questionType: 'single',
    pageSize: '20',
    keyword: 'x'.repeat(120),
  })
  assert.deepEqual(queryFor({ questionType: 'multiple', keyword: 'x', grade: '七年级' }, true), {
    questionType: 'multiple',
    grade: '七年级',
  })

  const directory = {
    textbookVolumes: [{ value: '七年级上册' }],
    chapters: [{ value: '3', label: '八年级下学期 第一章' }, { value: '上册' }],
  }
  assert.deepEqual(
    semesterOptions(directory).map(({ label }) => label),
    ['八年级下学期', '七年级上学期（上册）'],
  )
  assert.deepEqual(
    semesterOptions(directory, '七年级').map(({ value }) => value),
    ['七年级上册'],
  )

  const around = (before: number, formula: string) => `${'字'.repeat(before)}${formula}${'字'.repeat(300)}`
  assert.equal(previewText(around(230, `$${'x'.repeat(28)}$`)).length, 261)
  assert.equal(previewText(around(230, `$$${'x'.repeat(2000)}$$`)).length, 231)
  assert.equal(previewText('短'), '短')
})
