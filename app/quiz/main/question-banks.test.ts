import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFakeConnection } from '../../../test/fake-connection'
import { createQuestionBanks } from './question-banks'

test('a page of the public bank is read as databases write it, and as empty where the school has nothing', async (context) => {
  let data: unknown
  const connection = createFakeConnection(context, { auth: { classId: 7, token: 't' }, answer: () => ({ body: { success: true, data } }) })
  const banks = createQuestionBanks({ connection, questions: {} as never, images: {} as never, scopeKey: () => 'class' })
  const read = async (answer: unknown) => {
    data = answer
    const { questions, pagination } = await banks.catalog({ library: 'public' })
    return [questions.map(({ id, questionText }) => `${id} ${questionText}`), pagination]
  }
  const question = { id: 7, question_text: '哪个对？', options: '', assets: null }
  assert.deepEqual(await read({ questions: [question], pagination: { total: '12345', hasMore: 1, nextCursor: 20 } }), [
    ['7 哪个对？'],
    { nextCursor: '20', hasMore: true, total: 12345 },
  ])
  assert.deepEqual(await read(null), [[], { nextCursor: null, hasMore: false }])
})
