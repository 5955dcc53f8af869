import assert from 'node:assert/strict'
import { existsSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { test } from 'node:test'
import { createFakeClock } from '../../../test/fake-clock'
import { createTestFolder } from '../../../test/test-folder'
import { questionContent } from '../shared/chat'
import { createAnswerReader } from './answer-reader'
import { chatRequest } from './chat-request'
import { createChats } from './chats'

const PNG = `data:image/png;base64,${Buffer.from('an earlier picture').toString('base64')}`

test('chats outlast restarts, lost lists and earlier versions, and a deleted one leaves nothing', async (context) => {
  const folder = createTestFolder(context)
  const clock = createFakeClock(1000)
  const chats = createChats({ clock, folder })
  const first = chats.current().summary.id
  chats.add(first, { role: 'user', content: '一二三四五六七八九十一二三四五六七八九十一' })
  const second = chats.begin().summary.id
  const picture = await chats.keepPicture(second, { type: 'image/svg+xml', name: '', bytes: Buffer.alloc(400_000, 7) })
  chats.add(second, { role: 'user', content: questionContent('', [picture]) })
  chats.add(first, { role: 'assistant', content: '答' })
  await chats.takeOver({ id: '5', title: '以前', messages: [{ role: 'user', content: [{ type: 'image_url', image_url: { url: PNG } }] }] })
  chats.close()

  const reopened = createChats({ clock, folder })
  assert.deepEqual(
    reopened.all().map(({ title }) => title),
    ['我附带了 1 张图片，请结合全部图片一起...', '一二三四五六七八九十一二三四五六七八九十...', '以前'],
  )
  assert.deepEqual(reopened.find(first)?.messages.length, 2)
  assert.equal(reopened.current().summary.id, second)
  await reopened.delete(second)
  assert.equal(existsSync(join(folder, second)), false)
  assert.equal(reopened.current().summary.id, first)
  reopened.add(second, { role: 'assistant', content: 'too late' })
  reopened.close()
  writeFileSync(join(folder, 'chats.json'), 'broken')
  const rescued = createChats({ clock, folder })
  assert.deepEqual(
    rescued.all().map(({ id }) => id),
    [first, '5'],
  )
  rescued.close()
  assert.deepEqual(readdirSync(folder).sort(), ['5', 'chats.json', first].sort())
})

test('a request is made in pieces, of the length that it names', async (context) => {
  const folder = createTestFolder(context)
  const picture = Buffer.from(Array.from({ length: 400_001 }, (_, index) => index % 251))
  writeFileSync(join(folder, 'a.jpeg'), picture)
  const content = questionContent('怎么做？', ['a.jpeg', 'lost.png'], { filename: '卷.pdf', file_id: 'f1' })
  const picturePath = (name: string) => join(folder, name)
  const { headers, body } = await chatRequest({ model: 'm', classId: '32', messages: [{ role: 'user', content }], picturePath })
  const written = await buffer(body())
  assert.equal(Number(headers['Content-Length']), written.length)
  const { messages, ...rest } = JSON.parse(written.toString())
  assert.deepEqual(rest, { model: 'm', stream: true, classId: '32', targetClass: '32' })
  const [, image, text, file, reference] = messages[0].content
  assert.deepEqual(Buffer.from(image.image_url.url.replace('data:image/jpeg;base64,', ''), 'base64'), picture)
  assert.deepEqual([text.text, file, reference.text], ['怎么做？', { type: 'file', file_id: 'f1' }, '\n\n[附带参考文档: 卷.pdf]\n\n'])
  rmSync(join(folder, 'a.jpeg'))
})

test('an answer is read however the line cuts it', () => {
  const line = (event: unknown) => `data: ${JSON.stringify(event)}\r\n`
  const one = Buffer.from(`: note\nevent: x\ndata:{"content":"说"}\n${line({ content: '你', choices: [{ delta: { content: '好' } }] })}`)
  const read = createAnswerReader()
  assert.equal([...one].map((byte) => read(Buffer.from([byte])).words).join(''), '说你好')

  const done = `${line({ content: 'a' })}data: [DONE]\n${line({ content: 'b' })}`
  assert.deepEqual(createAnswerReader()(Buffer.from(done)), { words: 'a', isWhole: true, isDone: true })
  const reader = createAnswerReader()
  assert.deepEqual(
    done.split(/(?<=\n)/).map((each) => reader(Buffer.from(each)).words),
    ['a', '', 'b'],
  )
  // A model that has asked for a tool has more to say.
  const ended = (finish_reason: string) => createAnswerReader()(Buffer.from(line({ choices: [{ delta: {}, finish_reason }] }))).isWhole
  assert.deepEqual(['stop', 'length', 'tool_calls', ''].map(ended), [true, true, false, false])
  const broken = Buffer.from(`data: {"content":"cut\n${line({ status: 's', error: '坏了' })}${line({ content: 'c' })}`)
  assert.deepEqual(createAnswerReader()(broken), { words: '', status: { text: 's' }, error: '坏了', isWhole: false, isDone: false })
})
