import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TtsSpeakRequest, TtsSpeakResult } from '../shared/channels'

test('a page hears how its own speech ended, and then stops nobody else’s', async () => {
  const told: [string, TtsSpeakRequest | undefined][] = []
  const listeners = new Set<(result: Partial<TtsSpeakResult>) => void>()
  const desktop = {
    tell: (name: string, said?: TtsSpeakRequest) => void told.push([name, said]),
    listen(_name: string, hear: (result: Partial<TtsSpeakResult>) => void) {
      listeners.add(hear)
      return () => void listeners.delete(hear)
    },
  }
  Object.assign(globalThis, { desktop, window: new EventTarget(), document: { title: '点名' } })
  const { speak } = await import('./speech')

  const first = speak('王芳')
  const second = speak('赵敏', { voiceType: 'male-news' })
  assert.deepEqual(
    told.map(([name, said]) => said?.text ?? name),
    ['王芳', '赵敏'],
  )
  for (const [, said] of told) for (const hear of listeners) if (said) hear({ requestId: said.requestId, success: said.text === '赵敏' })
  assert.deepEqual([(await first.ended).success, (await second.ended).success, listeners.size], [false, true, 0])
  first.stop()
  second.stop()
  assert.equal(told.length, 2)
})
