import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createFakePapers, LOGIN, photo } from '../../../test/fake-papers'

const SESSION = '00000000-0000-4000-8000-000000000001'
const confirmed = (studentId: string, name?: string) => ({ image: photo(name), studentId, identityConfirmed: true })

test('a photographed paper is kept once, under the name of the pupil whose code is on it or whom a teacher names', async (context) => {
  const { open, codes } = createFakePapers(context)
  const { archive } = open()
  await assert.rejects(archive.submit(confirmed('11')), { message: '请先设置本次题目' })
  await archive.setTask({ title: '口算', question: { questionText: '1+1=?', correctAnswer: ['2'] } })

  const byCode = await archive.submit({ image: photo(), qrData: 'HW12' })
  assert.deepEqual([byCode.student?.name, byCode.identitySource, byCode.status], ['王一诺', 'qr', 'awaiting_ai'])
  assert.equal((await archive.submit({ image: photo(), qrData: 'HW12' })).reused, true)
  assert.equal((await archive.submit(confirmed('11'))).reused, undefined)

  Object.assign(codes[2] ?? {}, { is_active: 0 })
  const refusals: [object, string][] = [
    [{ image: photo(), studentId: '11' }, '无有效二维码时，请老师确认学生后再归档'],
    [{ image: photo(), qrData: 'HW12', studentId: '11' }, '二维码与所选学生不一致，请核对'],
    [{ image: photo(), qrData: 'HW13' }, '二维码未匹配本班有效学生码'],
    [{ image: photo(), qrData: '{"code":"HW12","classId":8}' }, '二维码不属于当前班级'],
    [{ ...confirmed('11'), classId: 8 }, '班级或题目已切换，请刷新批改页面'],
    [{ ...confirmed('11'), image: photo().replace('jpeg', 'gif') }, '请使用12MB以内的PNG或JPEG图像'],
    [{ ...confirmed('11'), image: 'data:image/png;base64,aGVsbG8gZXZlcnlib2R5IG91dA==' }, '图像无效或过大'],
  ]
  for (const [input, message] of refusals) await assert.rejects(archive.submit(input), { message })
  assert.equal((await archive.list({})).total, 2)

  // A publisher's code was not made for pupils. The other codes look like those that are printed on homework, but are nobody's here.
  assert.equal(await archive.identify('https://books.example/3'), null)
  for (const code of ['HW23456789ABCD', '{"studentId":99}', 'HW13']) await assert.rejects(archive.identify(code), { message: /未匹配/ })
})

test('after the client was killed all papers on the disk are found, even where their index is old or missing', async (context) => {
  const { open, folder, connection, clock } = createFakePapers(context)
  const first = open().archive
  await first.setTask({ subject: '数学', question: { questionText: '1+1=?' } })
  const { id } = await first.submit(confirmed('11'))
  const own = join(folder, connection.storageKey('7'))
  await clock.advance(30_000)
  while (!existsSync(join(own, 'papers.json'))) await new Promise(setImmediate)
  await first.review({ id, score: '9', feedback: '写得清楚', annotations: [] })
  await clock.advance(60_000)
  await first.submit(confirmed('12', 'another'))

  for (const damage of [() => {}, () => rmSync(join(own, 'papers.json')), () => writeFileSync(join(own, 'papers', 'half.json'), '{"id')]) {
    damage()
    context.mock.method(console, 'error', () => {})
    const { archive } = open()
    const { rows, subjects } = await archive.list({})
    assert.deepEqual(
      rows.map(({ student, status }) => [student?.name, status]),
      [
        ['王一诺', 'awaiting_ai'],
        ['丁诺', 'confirmed'],
      ],
    )
    assert.deepEqual(subjects, [{ value: '数学', label: '数学' }])
    const detail = await archive.detail(id)
    assert.deepEqual([detail.review?.score, detail.image, detail.task.questionText], [9, photo(), '1+1=?'])
  }
})

test('papers that earlier versions have kept are found, whatever address and number the school had then', async (context) => {
  const { open, folder } = createFakePapers(context)
  const task = { id: 'task', title: '口算', subject: '数学', questionText: '', options: [], maxScore: 10 }
  const keep = (key: unknown[], name: string, day: number) => {
    const own = join(folder, createHash('sha256').update(JSON.stringify(key)).digest('hex'))
    const id = `00000000-0000-4000-8000-00000000000${day}`
    const hash = createHash('sha256').update(name).digest('hex')
    const createdAt = `2026-03-0${day}T17:00:00.000Z`
    const student = { id: '11', name, schoolName: '', seatNumber: '', classId: '' }
    const records = [
      { id, classId: '7', schoolId: key[1], student, task, photo: `${hash}.jpg`, createdAt, status: 'ai_graded', revisions: [] },
    ]
    mkdirSync(own, { recursive: true })
    writeFileSync(join(own, `${hash}.jpg`), name)
    writeFileSync(join(own, 'records.json'), JSON.stringify({ version: 1, task, records }))
    return own
  }
  context.mock.method(console, 'log', () => {})
  keep(['http://school.test:80', '3', '7'], '丁诺', 1)
  keep(['http://school.test', '99', '7'], '王一诺', 2)
  const others = keep(['http://school.test', '3', '8'], '外班', 3)

  const { archive } = open()
  const { rows } = await archive.list({})
  assert.deepEqual(
    rows.map(({ student }) => student?.name),
    ['王一诺', '丁诺'],
  )
  assert.equal((await archive.list({ date: '2026-03-02' })).rows[0]?.student?.name, '丁诺')
  await assert.rejects(archive.list({ date: '2026-02-30' }), { message: '请选择有效日期' })
  assert.equal(Buffer.from((await archive.detail(rows[0]?.id)).image.split(',')[1] ?? '', 'base64').toString(), '王一诺')
  assert.equal((await archive.context()).task?.title, '口算')
  assert.deepEqual([existsSync(join(others, 'records.json')), readdirSync(folder).length], [true, 2])
})

test('a request that was waiting when a class logged in writes nothing', async (context) => {
  const { open, logInAnew, codes } = createFakePapers(context)
  const { archive } = open()
  await archive.setTask({ question: { questionText: '1+1=?' } })
  const capture = archive.submit({ image: photo(), qrData: String(codes[0]?.qr_payload) })
  logInAnew()
  await assert.rejects(capture, { message: '账号或班级已切换，请重新进入批改' })
  assert.equal((await archive.list({})).total, 0)
  logInAnew({ classId: '8' })
  assert.equal((await archive.context()).task, null)
  logInAnew({ classId: LOGIN.classId })
  assert.equal((await archive.context()).task?.questionText, '1+1=?')
})

test('people are told when a paper cannot be written to the disk, and nothing is left half done', async (context) => {
  const { open, folder, connection } = createFakePapers(context)
  const { archive } = open()
  await archive.setTask({ question: { questionText: '1+1=?' } })
  await archive.submit(confirmed('11'))
  context.mock.method(console, 'error', () => {})
  const papers = join(folder, connection.storageKey('7'), 'papers')
  rmSync(papers, { recursive: true })
  // With a file in the place of the folder nobody can write papers, not even root.
  writeFileSync(papers, '')
  await assert.rejects(archive.submit({ ...confirmed('12'), sessionId: SESSION }), { message: '没有保存到本机，请检查磁盘后重试' })
  assert.equal((await archive.list({})).total, 1)
  rmSync(papers)
  assert.equal((await archive.submit({ ...confirmed('12'), sessionId: SESSION })).reused, undefined)
})
