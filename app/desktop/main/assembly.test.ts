import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createAssembly } from './assembly'
import { createStage } from './stage'

test('a feature that can’t be made costs the class that one and those that need it', (context) => {
  const said = context.mock.method(console, 'error', () => {})
  const join = createAssembly({ volume: 70 })
  const bells = join(function createBells({ volume }) {
    return { volume }
  }, {})
  const points = join(function createPoints(): { give(): void } {
    throw new Error('EISDIR')
  }, {})
  const made: string[] = []
  const rewards = join(
    function createRewards(_base, { points }: { points: { give(): void } }) {
      made.push('rewards')
      return points
    },
    { points },
  )
  join(
    function createBreaks(_base, { bells }: { bells: { volume: number } }) {
      made.push(`breaks ${bells.volume}`)
    },
    { bells },
  )

  assert.equal(rewards, undefined)
  assert.deepEqual(made, ['breaks 70'])
  assert.deepEqual(
    said.mock.calls.map(({ arguments: [line] }) => String(line).split(' ')[1]),
    ['createPoints', 'createRewards'],
  )
})

test('a feature that was only half made keeps nobody from asking what is on the screen', (context) => {
  const said = context.mock.method(console, 'error', () => {})
  const stage = createStage()
  const join = createAssembly({ stage })
  join(function createPoints({ stage }) {
    stage.report(() => (rewards.length ? [{ kind: 'reward', origin: 'live', state: 'shown' }] : []))
    const rewards = readDamaged()
  }, {})
  stage.report(() => [{ kind: 'lock', origin: 'live', state: 'shown' }])
  assert.deepEqual([stage.isLocked(), stage.isLeftInPeace()], [true, false])
  assert.equal(said.mock.callCount(), 2)
})

function readDamaged(): string[] {
  throw new Error('EISDIR')
}
