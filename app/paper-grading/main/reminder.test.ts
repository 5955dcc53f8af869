import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { GradingOpening } from '../shared/channels'
import { openPaperGradingReminder } from './reminder'

test('a reminder opens the page for the class that it names, while it is fresh', async () => {
  const now = 10_000_000
  const auth = { classId: 7, schoolId: 3, token: 'secret' }
  const sent = { classId: '7', schoolId: 3, issuedAt: now - 240_000 }
  const opened: GradingOpening[] = []
  const remind = async (changes: object, login: object | null = auth) =>
    (await openPaperGradingReminder({ ...sent, ...changes }, login, (opening) => opened.push(opening), now)).message

  const [foreign, late] = ['收作业指令不属于当前班级', '收作业提醒已过期，请重新发送']
  assert.equal(await remind({}, null), '请先登录教室班级')
  assert.equal(await remind({}, { classId: 7 }), '请先登录教室班级')
  for (const change of [{ classId: 8 }, { schoolId: undefined }]) assert.equal(await remind(change), foreign)
  for (const issuedAt of [now - 360_000, now + 301_000, String(now), undefined]) assert.equal(await remind({ issuedAt }), late)
  assert.deepEqual(opened, [])
  assert.match(await remind({ issuedAt: now + 299_000 }), /已弹出/)
  assert.match(await remind({ schoolId: undefined }, { ...auth, schoolId: '' }), /已弹出/)
  assert.deepEqual(opened[0], { view: 'capture', classId: '7', reminder: true })
})
