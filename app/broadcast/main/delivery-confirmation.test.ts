import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { createFakeConnection, type FakeAnswer } from '../../../test/fake-connection'
import { normalizeGatewayMessage } from '../shared/broadcast-message'
import type { BroadcastFeedback } from '../shared/channels'
import type { BroadcastWindow } from './broadcast-windows'
import { createDeliveryConfirmation } from './delivery-confirmation'

const ANSWER: BroadcastFeedback = { message_id: 42, class_id: 7, feedback_type: '', feedback_text: '' }

test('an answer that the school accepts closes its banner, whichever page sent it', async (context) => {
  const { confirm, closed, withdrawn, confirmed, requests } = openAnswered(context, { body: { success: true, message: '已确认' } })
  await confirm(ANSWER)
  assert.deepEqual(closed, ['banner'])
  assert.deepEqual([withdrawn, confirmed], [['42'], ['42']])
  assert.equal(requests[0]?.url, 'http://school.test:80/api/v2/message-delivery/confirm')
  assert.deepEqual(JSON.parse(JSON.stringify(requests[0]?.body)), {
    message_id: 42,
    class_id: 7,
    device_id: 5,
    feedback_type: 'received',
    feedback_text: 'received',
    message_title: '',
    message_content: '',
  })
})

test('an answer that did not arrive leaves the message on the screen and says so', async (context) => {
  const failures: [FakeAnswer, string][] = [
    [{ body: { success: false, message: '消息已撤回' } }, '消息已撤回'],
    [{ status: 502, body: '' }, '确认没有送达，请再试一次'],
    [new Error('connect ECONNREFUSED'), '确认没有送达，请再试一次'],
  ]
  for (const [answer, message] of failures) {
    const { confirm, closed, confirmed, told } = openAnswered(context, answer)
    await confirm(ANSWER)
    assert.deepEqual([closed, confirmed, told], [[], [], [{ success: false, message }]])
  }
  const { confirm, requests, told } = openAnswered(context, {})
  await confirm({ ...ANSWER, message_id: '' })
  assert.deepEqual([requests.length, told.length], [0, 1])
})

test('an answer that did not arrive can be given again when its message has left the screen', async (context) => {
  const { confirm, told, offered } = openAnswered(context, { status: 502 })
  await confirm({ ...ANSWER, message_id: 43, feedback_text: '⚠️ 老师，我们需要帮助' })
  assert.deepEqual([told, offered], [[], ['43 ⚠️ 老师，我们需要帮助: 确认没有送达，请再试一次']])
})

test('an answer that outlives its login changes nothing for the next one', async (context) => {
  const { confirm, closed, confirmed, told, authSession } = openAnswered(context, () => {
    authSession.invalidate()
    return { body: { success: false } }
  })
  await confirm(ANSWER)
  assert.deepEqual([closed, confirmed, told], [[], [], []])
})

function openAnswered(context: TestContext, answer: FakeAnswer | (() => FakeAnswer)) {
  const school = createFakeConnection(context, {
    auth: { classId: 7, deviceId: 5 },
    answer: () => (typeof answer === 'function' ? answer() : answer),
  })
  const closed: string[] = []
  const confirmed: string[] = []
  const message = (messageId: unknown) => normalizeGatewayMessage({ messageId }, { classId: 7, now: 0 })
  const open = (page: 'banner' | 'popup', messageId: string) =>
    ({ page, message: message(messageId), window: { isMinimized: () => false } }) as BroadcastWindow
  const offered: string[] = []
  const told: unknown[] = []
  const withdrawn: string[] = []
  const confirm = createDeliveryConfirmation({
    announcer: { pushToWindow: (_window, _name, ...news) => void told.push(...news) },
    connection: { ...school, classId: () => 7 },
    queue: { withdraw: (id) => void withdrawn.push(id) },
    windows: { live: () => [open('popup', ''), open('banner', '42')], close: ({ page }) => void closed.push(page) },
    offerAgain: ({ id }, { feedback_text, reason }) => void offered.push(`${id} ${feedback_text}: ${reason}`),
    noteAnswered: () => {},
    tellAnswered: (id) => void confirmed.push(id),
  })
  return {
    closed,
    confirmed,
    told,
    requests: school.requests,
    authSession: school.authSession,
    withdrawn,
    offered,
    confirm: (feedback: BroadcastFeedback) => confirm(feedback, message(feedback.message_id)),
  }
}
