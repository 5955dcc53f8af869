import assert from 'node:assert/strict'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { fileURLToPath } from 'node:url'
import { createFakeConnection, createFakeHttp, type FakeAnswer } from '../../../test/fake-connection'
import type { AuthData } from '../../connection/shared/auth'
import { normalizeGatewayMessage } from '../shared/broadcast-message'
import { createTeacherProfiles } from './teacher-profiles'

const picture = (content: string, type = 'image/webp'): FakeAnswer => ({ headers: { 'content-type': type }, body: Buffer.from(content) })

test('a message shows the name and the newest picture of its teacher, known from earlier ones', async (context) => {
  const { profiles, show, open, answers, requests, clock, avatars } = openProfiles(context)
  const first = { sender: '王老师', senderAccountId: '../7', senderAvatar: 'http://school.test:80/a.png', senderAvatarVersion: '1' }
  answers.push(picture('first'))
  assert.equal(show(first).senderAvatar, first.senderAvatar)
  await clock.settle()
  show(first)
  await clock.settle()
  assert.equal(requests.length, 1, 'the same picture is fetched once')

  const shown = () => {
    const { sender, senderAvatar } = show({ senderAccountId: '../7' })
    return [sender, senderAvatar.startsWith('file:') ? readFileSync(fileURLToPath(senderAvatar), 'utf8') : senderAvatar]
  }
  assert.deepEqual(shown(), ['王老师', 'first'])
  assert.deepEqual(avatars(), ['7-1.webp'])

  // The log-in page of the school's network is no picture; the next message tries again.
  answers.push(picture('<html>', 'text/html'), picture('second', ''))
  await profiles.applyTeacherProfileUpdate({ teacherId: '../7', teacherName: '王校长', avatar: '/a.png', avatarVersion: 2 })
  await clock.settle()
  assert.deepEqual(shown(), ['王校长', first.senderAvatar])
  show({ ...first, senderAvatarVersion: '2' })
  await clock.settle()
  assert.deepEqual(shown(), ['王老师', 'second'])

  open()
  assert.deepEqual(shown(), ['王老师', 'second'], 'after a restart')
  assert.deepEqual(avatars(), ['7-2.jpg'], 'the old picture is gone')
  assert.deepEqual(show({ senderRole: 'student', senderAccountId: '../7' }).sender, '')
})

test('a picture that comes without a version is kept once for as long as it stays the same', async (context) => {
  const { show, answers, clock, avatars } = openProfiles(context)
  answers.push(picture('old'), picture('old'), picture('new'))
  const files: number[] = []
  while (answers.length) {
    show({ senderAccountId: 7, senderAvatar: 'http://school.test/a.png' })
    await clock.advance(1000)
    files.push(avatars().length)
  }
  assert.deepEqual(files, [1, 1, 2])
})

test("news of the login's own teacher reach the saved login, of any other only the cache", async (context) => {
  const auth: AuthData = { classId: 7, token: 'spring', teacherId: 7, teacherName: '王老师', teacherAvatar: '/old.png' }
  const { profiles, show, readAuthData, clock } = openProfiles(context, auth)
  await profiles.applyTeacherProfileUpdate({ teacherId: '8', teacherName: '李老师', teacherAvatar: '/li.png' })
  await profiles.applyTeacherProfileUpdate({ teacherName: '没有编号' })
  assert.deepEqual(readAuthData(), auth)
  assert.equal(show({ senderAccountId: 7 }).senderAvatar, 'http://school.test:80/old.png')
  assert.equal(show({ senderAccountId: 8 }).senderAvatar, 'http://school.test:80/li.png')

  await profiles.applyTeacherProfileUpdate({ accountId: '7', avatar: '/new.png' })
  assert.deepEqual(readAuthData(), { ...auth, teacherAvatar: '/new.png' })
  await clock.settle()
})

function openProfiles(context: TestContext, auth?: AuthData) {
  const connection = createFakeConnection(context, { auth })
  const { authSession, clock, userData } = connection
  const answers: FakeAnswer[] = []
  const { http, requests } = createFakeHttp(() => answers.shift() ?? new Error('offline'))
  const persistAuthPatch = async (patch: AuthData) => authSession.patch(authSession.capture(), patch)
  const start = () => createTeacherProfiles({ clock, userData, connection: { ...connection, http, persistAuthPatch } })
  let profiles = start()
  return {
    ...connection,
    profiles,
    answers,
    requests,
    /** Starts anew with what is on disk. */
    open() {
      profiles = start()
    },
    show: (message: object) =>
      profiles.enrichTeacherDisplayData(normalizeGatewayMessage({ senderRole: 'teacher', ...message }, { classId: 7, now: 0 })),
    avatars: () => readdirSync(join(userData, 'teacher-avatars')),
  }
}
