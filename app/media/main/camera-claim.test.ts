/*
 * Drives `createCameraClaim` with pages that are bare event emitters and sessions that count their
 * calls. Whether the camera was lent and given back shows only in those counts, compared as pairs
 * of pauses and resumes. The tests share `isShown`, so whoever sets it to false has to set it
 * back.
 */
import assert from 'node:assert/strict'
import { EventEmitter } from 'node:events'
import { type TestContext, test } from 'node:test'
import type { WebContents } from 'electron'
import { createCameraClaim } from './camera-claim'

/** Whether the claimant's page is still in its frame. */
let isShown = true

function openPage() {
  let gone = false
  const page = Object.assign(new EventEmitter(), { isDestroyed: () => gone })
  return {
    page: page as unknown as WebContents,
    close() {
      // Set before the event, so that a listener already finds the page destroyed.
      gone = true
      page.emit('destroyed')
    },
  }
}

/**
 * `isOn` is what `pause` answers: whether the camera was on, and so whether it has to be resumed
 * later.
 */
function openSession(context: TestContext, { isOn = true } = {}) {
  const session = { pause: context.mock.fn(async () => isOn), resume: context.mock.fn(async () => {}) }
  return { session, calls: () => [session.pause.mock.callCount(), session.resume.mock.callCount()] }
}

const messageOf = async (claim: ReturnType<ReturnType<typeof createCameraClaim>['claim']>) => (await claim).message

test('a session lends its camera to one page at a time and goes on when that page is done or gone', async (context) => {
  const camera = createCameraClaim({ isQuiting: () => false, showsClaimant: () => isShown })
  const { session, calls } = openSession(context)
  camera.setSession(session)
  const attendance = openPage()
  const another = openPage()

  const first = camera.claim(attendance.page)
  // The first claim is not awaited yet: the second page is refused while the session is still
  // pausing.
  assert.equal(await messageOf(camera.claim(another.page)), '摄像头正在被另一考勤会话使用')
  // The owner may claim again, and the session is not paused a second time.
  assert.deepEqual([await first, await camera.claim(attendance.page)], [{ success: true }, { success: true }])
  assert.deepEqual(camera.unblock(), { success: false, message: '智能考勤正在使用摄像头，请稍后开启' })
  // Only the owner can release, so the counts stay as they are.
  camera.release(another.page)
  assert.deepEqual(calls(), [1, 0])
  attendance.close()
  assert.deepEqual(calls(), [1, 1])

  await camera.claim(another.page)
  camera.release(another.page)
  assert.deepEqual(calls(), [2, 2])

  // Another tool takes the place of this one, which had no time to give the camera back.
  await camera.claim(another.page)
  // A navigation alone ends nothing while a frame still shows a page that may claim; the next one,
  // with `isShown` false, releases the camera.
  another.page.emit('did-frame-navigate')
  assert.deepEqual(calls(), [3, 2])
  isShown = false
  another.page.emit('did-frame-navigate')
  isShown = true
  assert.deepEqual(calls(), [3, 3])
})

test('a camera that the teacher turned off stays off, and whoever wants it is told', async (context) => {
  const camera = createCameraClaim({ isQuiting: () => false, showsClaimant: () => isShown })
  const { session, calls } = openSession(context)
  camera.setSession(session)
  const { page } = openPage()
  const claim = camera.claim(page)
  // Comes while the claim waits for the pause, so the claim has to look at the block once more
  // afterwards.
  camera.block()
  assert.equal(await messageOf(claim), '摄像头已关闭')
  assert.equal(await messageOf(camera.claim(page)), '老师已关闭摄像头，请在早午读/自习页面主动开启')
  // The second claim was refused before it reached the session.
  assert.deepEqual(calls(), [1, 0])

  assert.deepEqual(camera.unblock(), { success: true })
  assert.equal((await camera.claim(page)).success, true)
  // The session ends while its camera is lent, so the release has nobody to resume: two pauses, no
  // resume.
  camera.setSession(undefined)
  camera.release(page)
  assert.deepEqual(calls(), [2, 0])
})

test('a session whose camera was off, or whose page does not answer, keeps nobody waiting', async (context) => {
  context.mock.method(console, 'warn', () => {})
  const camera = createCameraClaim({ isQuiting: () => false, showsClaimant: () => isShown })
  const { page } = openPage()
  const off = openSession(context, { isOn: false })
  camera.setSession(off.session)
  assert.equal((await camera.claim(page)).success, true)
  camera.release(page)
  // The camera was off before the claim, and giving it back must not turn it on.
  assert.deepEqual(off.calls(), [1, 0])

  camera.setSession({ pause: () => Promise.reject(new Error('gone')), resume: () => Promise.reject(new Error('gone')) })
  assert.equal((await camera.claim(page)).success, true)
})
