import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createFakeConnection } from '../../../test/fake-connection'
import { type InboxMessageRecord, readHistoryRow } from '../shared/inbox-message'
import { createInboxStore } from './inbox-store'

const message = (id: number, more: object = {}) =>
  readHistoryRow({ id, content: `${id}`, created_at: new Date(id * 1000).toISOString(), ...more }) as InboxMessageRecord

function open(context: TestContext) {
  const { userData, storageKey } = createFakeConnection(context)
  let classId = 7
  const start = () => createInboxStore({ userData, connection: { classId: () => classId, storageKey } })
  return {
    start,
    enter: (id: number) => {
      classId = id
    },
    path: join(userData, 'inbox', `${storageKey(7)}.json`),
  }
}
const ids = ({ messages }: ReturnType<typeof createInboxStore>) => messages().map(({ id }) => Number(id.split(':')[1]))

test('what was deleted stays away, over a restart too, though the school goes on listing it', (context) => {
  const { start, enter } = open(context)
  const first = start()
  assert.equal(first.merge([message(1), message(3), message(2)]), 'new')
  assert.deepEqual(ids(first), [3, 2, 1])
  assert.equal(first.remove(['message:2', 'message:9']), 1)
  first.close()

  const store = start()
  assert.equal(store.merge([message(3), message(2)]), undefined)
  assert.deepEqual(ids(store), [3, 1])
  enter(8)
  assert.deepEqual(ids(store), [])
})

test('the school’s list adds to what a message said itself, and takes nothing away', (context) => {
  const store = open(context).start()
  store.merge([message(1, { title: '通知', fileSize: 5 })])
  // Nobody who reads an earlier page is told of a new message.
  assert.equal(store.merge([message(1, { content: '改到下午' })]), 'changed')
  const [found] = store.messages()
  assert.deepEqual([found?.title, found?.content, found?.fileSize], ['通知', '改到下午', 5])
})

test('a list that knows less of a message takes away neither its pictures, nor a name, nor who sent it', (context) => {
  const store = open(context).start()
  const pictures = ['/uploads/1.png', '/uploads/2.png']
  const said = { type: 'image_group', sender: '王老师', imageGroup: pictures.map((url, index) => ({ url, fileName: `板书${index}.png` })) }
  store.merge([message(1, said)])
  const [before] = store.messages()
  assert.deepEqual(before?.morePictures, [{ mediaUrl: '/uploads/2.png', fileName: '板书1.png' }])
  for (const row of [
    { type: 'image', mediaUrl: pictures[0] },
    { type: 'image_group', imageGroup: pictures.map((url) => ({ url })) },
  ]) {
    store.merge([message(1, { content: '', ...row })])
    assert.deepEqual(store.messages(), [before])
  }
})

test('five thousand messages are kept, the newest, and a damaged file harms nobody', async (context) => {
  const { start, path } = open(context)
  const store = start()
  store.merge(Array.from({ length: 5010 }, (_, index) => message(index + 1)))
  store.close()
  const kept = ids(start())
  assert.deepEqual([kept.length, kept[0], kept.at(-1)], [5000, 5010, 11])

  const content = readFileSync(path, 'utf8')
  writeFileSync(path, content.replace('"type":"text"', '"type":7'))
  assert.equal(start().messages().length, 4999)
  writeFileSync(path, content.slice(0, 1000))
  assert.deepEqual(start().messages(), [])
})
