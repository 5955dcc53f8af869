import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import { createFakeClock } from '../../../test/fake-clock'
import { pause } from '../../desktop/main/clock'
import { type Appearance, createStage } from '../../desktop/main/stage'
import { createSoundLine, type Sound, type SoundRank } from './sound-line'

const MINUTE = 60_000

/** A loudspeaker that notes what is heard: `12 song` when it begins, and how each sound has ended. */
function openLine(context: TestContext) {
  context.mock.method(console, 'error', () => {})
  const clock = createFakeClock()
  const stage = createStage()
  const call: Appearance = { kind: 'call', origin: 'live', state: 'shown' }
  let isCalled = false
  stage.report(() => (isCalled ? [call] : []))
  const line = createSoundLine({ clock, stage })
  const heard: string[] = []
  const ended: Record<string, unknown> = {}
  return {
    clock,
    line,
    heard,
    ended,
    call: (called: boolean) => {
      isCalled = called
    },
    stage: () => stage.now().filter(({ kind }) => kind !== 'call'),
    play(name: string, rank: SoundRank, seconds: number, { kind = 'speech', play, expiresAt }: Partial<Sound<unknown>> = {}) {
      const ending = new AbortController()
      let left = seconds * 1000
      const goesOn = () => seconds > 30
      async function sound(signal: AbortSignal) {
        heard.push(`${clock.now() / 1000} ${name}`)
        const begunAt = clock.now()
        await pause(clock, left, signal)
        if (goesOn()) left -= clock.now() - begunAt
        return 'whole'
      }
      void line.hear({ rank, kind, signal: ending.signal, expiresAt, play: play ?? sound, goesOn }).then((result) => {
        ended[name] = result
      })
      return () => ending.abort()
    },
  }
}

test('what people send is heard one after the other, and after a call', async (context) => {
  const { clock, play, heard, ended, call, stage } = openLine(context)
  play('voice', 'sent', 10, { kind: 'sound' })
  const takeBack = play('unwanted', 'sent', 10)
  play('text', 'sent', 5)
  assert.deepEqual(
    stage().map(({ kind, state }) => `${kind} ${state}`),
    ['sound shown', 'speech waiting', 'speech waiting'],
  )
  takeBack()
  await clock.advance(12_000)
  call(true)
  await clock.advance(8000)
  assert.ok(stage().every(({ state }) => state === 'waiting'))
  call(false)
  await clock.advance(10_000)
  assert.deepEqual(heard, ['0 voice', '10 text', '20.2 text'])
  assert.deepEqual([ended, stage(), clock.waiting()], [{ voice: 'whole', unwanted: undefined, text: 'whole' }, [], 0])
})

test('music pauses for all else; a reminder’s sound is heard to its end, and other reminders come without their voice', async (context) => {
  const { clock, play, heard, ended } = openLine(context)
  play('music', 'music', 100)
  await clock.advance(1000)
  play('eye exercises', 'reminder', 20, { kind: 'sound' })
  await clock.advance(1000)
  play('drink', 'reminder', 5)
  play('text', 'sent', 5)
  await clock.advance(28_000)
  play('words', 'reminder', 5)
  play('next text', 'sent', 5)
  await clock.advance(15_000)
  assert.deepEqual(heard, ['0 music', '1 eye exercises', '21 text', '26 music', '30 words', '35 next text', '40 music'])
  assert.ok('drink' in ended)
})

test('a name that is called is heard at once, and what it interrupted begins anew when no other name follows', async (context) => {
  const { clock, play, heard, ended } = openLine(context)
  play('text', 'sent', 10)
  for (const name of ['one', 'two', 'three']) {
    await clock.advance(2000)
    play(name, 'pressed', 1)
  }
  play('four', 'pressed', 1)
  await clock.advance(20_000)
  assert.deepEqual(heard, ['0 text', '2 one', '4 two', '6 three', '6 four', '10 text'])
  assert.deepEqual([ended.text, ended.three], ['whole', undefined])
})

test('a long sound pauses for a called name and for a call, however it was started, and goes on', async (context) => {
  for (const rank of ['sent', 'pressed', 'reminder', 'aside', 'music'] as const) {
    const { clock, play, heard, ended, call } = openLine(context)
    play('listening', rank, 100, { kind: 'sound' })
    await clock.advance(10_000)
    play('name', 'pressed', 2)
    await clock.advance(10_000)
    call(true)
    await clock.advance(120_000)
    call(false)
    await clock.advance(100_000)
    assert.deepEqual([heard, ended.listening], [['0 listening', '10 name', '15 listening', '140.1 listening'], 'whole'], rank)
  }
})

test('a film comes before other films and music once somebody presses play, and never before people’s words', async (context) => {
  const { clock, play, heard } = openLine(context)
  play('song', 'music', 100)
  play('film', 'aside', 10)
  await clock.advance(1000)
  play('other film', 'aside', 10)
  await clock.advance(1000)
  play('text', 'sent', 5)
  play('next song', 'music', 5)
  play('third film', 'aside', 1)
  await clock.advance(30_000)
  assert.deepEqual(heard, ['0 song', '0 film', '1 other film', '2 text', '7 third film', '8 other film', '18 film', '28 song'])
})

test('a sound that is out of date before its turn is not heard any more, and a long one that has begun is', async (context) => {
  const { clock, play, heard, ended, line } = openLine(context)
  play('listening', 'sent', 60, { expiresAt: 5000 })
  play('assembly', 'sent', 5, { expiresAt: 30_000 })
  await clock.advance(10_000)
  play('name', 'pressed', 1)
  await clock.advance(25_000)
  assert.ok('assembly' in ended)
  await clock.advance(40_000)
  assert.deepEqual([heard, ended.listening, line.isSilent()], [['0 listening', '10 name', '14 listening'], 'whole', true])
})

test('a sound that fails, hangs or is ended holds up none of those after it', async (context) => {
  const { clock, play, heard, line, ended } = openLine(context)
  play('broken', 'sent', 0, { play: () => Promise.reject(new Error('no such file')) })
  play('hanging', 'sent', 0, { play: () => new Promise(() => {}) })
  play('late reminder', 'reminder', 5)
  line.end('reminder')
  play('next', 'sent', 5)
  await clock.advance(29 * MINUTE)
  assert.deepEqual(heard, [])
  await clock.advance(2 * MINUTE)
  assert.deepEqual([heard, clock.waiting()], [['1800 next'], 0])
  assert.deepEqual(Object.keys(ended).sort(), ['broken', 'hanging', 'late reminder', 'next'])
})
