import assert from 'node:assert/strict'
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createFakeConnection } from '../../../test/fake-connection'
import { createUnfinishedLists } from './unfinished-lists'

test('once a list has begun, its names outlast a power cut; on a full disk it begins all the same', async (context) => {
  context.mock.method(console, 'error', () => {})
  const school = createFakeConnection(context)
  const start = () => createUnfinishedLists(school, { connection: { ...school, classId: () => 7 } })
  const folder = join(school.userData, 'registrations')
  writeFileSync(folder, '')
  const lists = start()
  const refused = await lists.begin('考勤', ['苏睿'])
  refused.end()

  rmSync(folder)
  await lists.begin('考勤', ['丁诺', '苏睿'])
  // The first client is not closed, as in a power cut.
  assert.deepEqual(start().takeCutOff(), [{ what: '考勤', stored: 0, left: ['丁诺', '苏睿'] }])
})
