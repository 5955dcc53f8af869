import assert from 'node:assert/strict'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { test } from 'node:test'
import type { TtsSpeakRequest, TtsSpeakResult } from '../app/speech/shared/channels'
import { openClassroom } from './classroom'

declare const desktop: {
  tell(name: string, said?: unknown): void
  listen(name: string, hear: (result: TtsSpeakResult) => void): () => void
}

test('speech that the school made is heard to its end, or until somebody stops it', async (context) => {
  const origin = await serveSounds(context)
  const room = await openClassroom()
  const page = await room.page('login')
  const speak = (request: Partial<TtsSpeakRequest>) =>
    page.evaluate(
      (asked) =>
        new Promise<TtsSpeakResult>((resolve) => {
          const leave = desktop.listen('tts-speak-complete', (result) => {
            if (result.requestId !== asked.requestId) return
            leave()
            resolve(result)
          })
          desktop.tell('tts-speak', asked)
        }),
      request,
    )

  const startedAt = Date.now()
  const heard = await speak({ requestId: 'whole', audioUrl: `${origin}/1` })
  assert.deepEqual([heard.success, heard.mode, heard.cloudSource], [true, 'cloud', 'payload'])
  assert.ok(Date.now() - startedAt >= 1000, 'not answered before its end')

  const missing = await speak({ requestId: 'missing', audioUrl: `${origin}/nothing` })
  assert.deepEqual([missing.success, missing.error], [false, 'Cloud TTS audio playback failed'])

  const long = speak({ requestId: 'long', audioUrl: `${origin}/60` })
  await page.waitForTimeout(300)
  await page.evaluate(() => desktop.tell('tts-stop'))
  const next = speak({ requestId: 'next', audioUrl: `${origin}/1` })
  assert.equal((await long).success, false)
  assert.equal((await next).success, true)
  assert.equal(await room.screen.locator('iframe[data-page="speech-player"]').isVisible(), false)
})

/** Answers `/<seconds>` with that much silence as a WAV file. */
async function serveSounds(context: { after(run: () => void): void }) {
  const server = createServer(({ url = '' }, response) => {
    const bytes = Number(url.slice(1)) * 8000
    if (!bytes) return void response.writeHead(404).end()
    const sound = Buffer.alloc(44 + bytes, 128)
    sound.write('RIFF')
    sound.writeUInt32LE(36 + bytes, 4)
    sound.write('WAVEfmt ', 8)
    sound.writeUInt32LE(16, 16)
    sound.writeUInt16LE(1, 20)
    sound.writeUInt16LE(1, 22)
    sound.writeUInt32LE(8000, 24)
    sound.writeUInt32LE(8000, 28)
    sound.writeUInt16LE(1, 32)
    sound.writeUInt16LE(8, 34)
    sound.write('data', 36)
    sound.writeUInt32LE(bytes, 40)
    response.writeHead(200, { 'Content-Type': 'audio/wav', 'Content-Length': sound.length }).end(sound)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  context.after(() => server.close())
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}
