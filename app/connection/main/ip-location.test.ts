/*
 * Runs the location lookup against canned replies and a fake clock, so ten minutes pass without
 * waiting. Each test opens its own lookup, with its own memory and its own list of asked
 * addresses. The length of that list shows whether an answer came from memory or from a service.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createFakeClock } from '../../../test/fake-clock'
import type { HttpReply } from './http'
import { createIpLocation, formatIpLocationError } from './ip-location'

const outside = { ipLocation: 'http://first.test', ipLocationFallback: 'http://second.test' }
/** "广东省" and "深圳市" as the first service writes them. */
const GBK = Buffer.concat([
  Buffer.from('{"ip":"203.0.113.8","pro":"'),
  Buffer.from('b9e3b6abcaa1', 'hex'),
  Buffer.from('","city":"'),
  Buffer.from('c9eedbdacad0', 'hex'),
  Buffer.from('","addr":"one word"}'),
])
/**
 * Has no city, so the second test can expect 未知 in its place.
 */
const FALLBACK = { ip: '203.0.113.8', region: '广东', latitude: 22.5, longitude: 114, org: 'CERNET' }

function open(answers: Record<string, Partial<HttpReply>>) {
  const clock = createFakeClock()
  const asked: string[] = []
  const http = async ({ url }: { url: string }) => {
    // Noted before the reply is looked up, so requests that fail count too.
    asked.push(url)
    const reply = answers[url]
    if (!reply) throw new Error('no route')
    // The canned reply is spread last, so its status replaces the 200.
    return { status: 200, headers: {}, body: null, ...reply }
  }
  return { clock, asked, ask: createIpLocation({ clock, http, outside }) }
}

test('all who ask share one answer, which is kept for ten minutes', async () => {
  const { clock, asked, ask } = open({ [outside.ipLocation]: { body: GBK } })
  const [one, other] = await Promise.all([ask(), ask()])
  assert.equal(one, other)
  assert.ok(one.success)
  const { region, city, latitude, isp } = one.data
  assert.deepEqual([region, city, latitude, isp], ['广东省', '深圳市', null, 'word'])
  await clock.advance(9 * 60_000)
  await ask()
  assert.equal(asked.length, 1)
  // Ten minutes in total: the age must be below the limit, so exactly 600,000 ms already asks
  // again.
  await clock.advance(60_000)
  await ask()
  assert.equal(asked.length, 2)
})

test('the second service helps out when the first one fails or answers nonsense', async () => {
  // No route, a refusal, and a body that JSON.parse rejects.
  for (const first of [undefined, { status: 429 }, { body: Buffer.from('<html>') }]) {
    const { ask } = open({ ...(first && { [outside.ipLocation]: first }), [outside.ipLocationFallback]: { body: FALLBACK } })
    const answer = await ask()
    assert.ok(answer.success)
    assert.deepEqual([answer.data.latitude, answer.data.region, answer.data.city], [22.5, '广东', '未知'])
  }
})

test('a failure is told and not remembered', async () => {
  const { asked, ask } = open({ [outside.ipLocationFallback]: { body: 'nonsense' } })
  assert.equal((await ask()).success, false)
  assert.equal((await ask()).success, false)
  // Two questions, each put to both services.
  assert.equal(asked.length, 4)
})

test('the log tells a refusal from a silence', () => {
  const reply = { status: 429, headers: { 'retry-after': '60' }, body: ' too many\n' }
  assert.equal(formatIpLocationError(Object.assign(new Error('HTTP 429'), { reply })), 'HTTP 429, retry-after 60s, too many')
  assert.equal(formatIpLocationError(new Error('no route')), 'no route')
})
