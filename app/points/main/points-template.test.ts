import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFakeConnection } from '../../../test/fake-connection'
import type { AuthData } from '../../connection/shared/auth'
import { createClassReader } from './class-reader'
import { createPointsTemplate } from './points-template'

const ITEMS = [{ item_name: '书写工整', item_type: 'add' }]

test('a teacher who has logged in has reasons of their own, a class those of the class', async (context) => {
  const phrase = { classId: 7, token: '302188' }
  const qr = { classId: 7, loginMethod: 'qr' as const, token: 'x' }
  const cases: [auth: AuthData, answers: Record<string, unknown>, found: string][] = [
    [phrase, { 'classroom-current': { items: ITEMS, template_name: '班级' } }, '班级'],
    [phrase, { 'classroom-current': null }, 'none'],
    [phrase, { 'classroom-current': {} }, 'failed'],
    [qr, { 'my-templates': [{ id: 1 }, { id: 2, is_default: true }], 'my-templates/2': { items: ITEMS, templateName: '老师' } }, '老师'],
    // Databases keep a yes as 1.
    [
      qr,
      {
        'my-templates': [
          { id: 1, is_default: 0 },
          { id: 2, is_default: 1 },
        ],
        'my-templates/2': { items: ITEMS },
      },
      '自定义模板',
    ],
    [{ classId: 7, token: 'eyJh.b.c' }, { 'my-templates': [{ id: 'a/b' }], 'my-templates/a%2Fb': { items: [] } }, '自定义模板'],
    [qr, { 'my-templates': [] }, 'none'],
    [qr, { 'my-templates': {} }, 'failed'],
  ]
  for (const [auth, answers, found] of cases) {
    const connection = createFakeConnection(context, {
      auth,
      answer: ({ url }) => ({ body: { success: true, data: answers[url.split('/points-templates/')[1] ?? ''] } }),
    })
    const read = createPointsTemplate({ connection, readForClass: createClassReader(connection) })
    const answer = await read({ classId: '7' })
    assert.equal(answer.success ? (answer.data?.name ?? 'none') : 'failed', found, JSON.stringify(answers))

    const asked = connection.requests.length
    assert.equal((await read({ classId: '8' })).success, false)
    assert.equal(connection.requests.length, asked)
  }
})
