import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { TtsSpeakRequest, TtsSpeakResult } from '../app/speech/shared/channels'
import { openClassroom } from './classroom'

test('speech that the school made is heard to its end, or until somebody stops it', async () => {
  const room = await openClassroom()
  /** The school speaks six characters in a second. */
  const speech = (seconds: number) => `${room.school.origin}/public/tts/${Buffer.from('。'.repeat(seconds * 7)).toString('base64url')}.wav`
  const page = await room.page('login')
  const speak = (request: Partial<TtsSpeakRequest>) =>
    page.evaluate(
      (asked) =>
        new Promise<TtsSpeakResult>((resolve) => {
          const leave = desktop.listen('tts-speak-complete', (result: TtsSpeakResult) => {
            if (result.requestId !== asked.requestId) return
            leave()
            resolve(result)
          })
          desktop.tell('tts-speak', asked)
        }),
      request,
    )

  const startedAt = Date.now()
  const heard = await speak({ requestId: 'whole', audioUrl: speech(1) })
  assert.deepEqual([heard.success, heard.mode, heard.cloudSource], [true, 'cloud', 'payload'])
  assert.ok(Date.now() - startedAt >= 1000, 'not answered before its end')

  const missing = await speak({ requestId: 'missing', audioUrl: `${room.school.origin}/nothing` })
  assert.deepEqual([missing.success, missing.error], [false, 'Cloud TTS audio playback failed'])

  const long = speak({ requestId: 'long', audioUrl: speech(60) })
  await page.waitForTimeout(300)
  await page.evaluate(() => desktop.tell('tts-stop'))
  const next = speak({ requestId: 'next', audioUrl: speech(1) })
  assert.equal((await long).success, false)
  assert.equal((await next).success, true)
  assert.equal(await room.screen.locator('iframe[data-page="speech-player"]').isVisible(), false)
})
