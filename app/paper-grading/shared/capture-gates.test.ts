import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  createCaptureGate,
  createPageCaptureGate,
  fingerprint,
  isUntouched,
  type PageGateOptions,
  similarFingerprint,
} from './capture-gates'

const POINTS = 3072
const level = (grey: number) => new Uint8Array(POINTS).fill(grey)
const times = <Value>(count: number, value: Value) => Array<Value>(count).fill(value)

interface Scene {
  /** How light the stand is. */
  stand?: number
  /** Whose sheet lies there, 0 for none. All have the same worksheet, with answers of their own. */
  pupil?: number
  /** How far the sheet was pushed to the right, in pixels of a camera that has 1280 in each line. */
  push?: number
  turn?: number
  /** How dark its letters are. */
  ink?: number
  /** How much brighter a lamp makes the place, from 0 to 1 in each direction. */
  lamp?: (x: number, y: number) => number
  /** How far the camera was pushed. The table under it has a grain, or a bold pattern. */
  camera?: number
  pattern?: number
  /** Somebody holds an arm over the stand, so far from the left. */
  arm?: number
}

/** Looks like chance, and is always the same. */
const chance = (...seeds: number[]) =>
  Math.abs(Math.sin(seeds.reduce((sum, seed, at) => sum + seed * (at * 37.7 + 12.9898), 1)) * 43758.5453) % 1

function greyAt(x: number, y: number, { stand = 90, pupil = 0, push = 0, turn = 0, ink = 100, camera, pattern = 30, arm }: Scene): number {
  if (arm !== undefined && Math.abs(x - arm - y / 4) < 150 && y > 200) return 60 + 25 * Math.sin(y / 20)
  const [right, down] = [x - 640 - push, y - 360]
  const across = 310 + right * Math.cos(turn) + down * Math.sin(turn)
  const along = 330 + down * Math.cos(turn) - right * Math.sin(turn)
  if (!pupil || across < 0 || across >= 620 || along < 0 || along >= 660)
    return camera === undefined ? stand : stand + pattern * chance(Math.floor((x + camera) / 40))
  const [line, letter] = [Math.floor(along / 22), Math.floor(across / 9)]
  const isInk = line % 2 ? letter < 45 && chance(line, letter) < 0.5 : letter > 30 && letter < 50 && chance(line, letter, pupil) < 0.3
  return isInk && line > 0 && line < 29 && letter > 3 ? ink : 225
}

/** As the page sees the stand, 48 points in each line. */
function picture(scene: Scene = {}): Uint8Array {
  const taps = [...Array(16).keys()]
  return Uint8Array.from({ length: 48 * 36 }, (_, at) => {
    const sum = taps.reduce((all, tap) => {
      const [x, y] = [((at % 48) + ((tap % 4) + 0.5) / 4) / 48, (Math.floor(at / 48) + (Math.floor(tap / 4) + 0.5) / 4) / 36]
      return all + greyAt(x * 1280, y * 720, scene) * (1 + (scene.lamp?.(x, y) ?? 0))
    }, 0)
    return Math.min(255, sum / taps.length)
  })
}

test('a code is photographed once it lies still, and again only after it was away', () => {
  const gate = createCaptureGate()
  const look = (...codes: string[]) => codes.map((code) => (gate.sample(level(100), code) ? 'photo' : ''))
  assert.deepEqual(look(...times(6, 'one')), ['', '', '', '', 'photo', ''])
  assert.deepEqual(look(...times(4, ''), ...times(5, 'one')), times(9, ''))
  assert.deepEqual(look(...times(5, ''), ...times(4, 'one')), [...times(8, ''), 'photo'])
  assert.deepEqual(look(...times(4, 'two')), ['', '', '', 'photo'])
  gate.sample(level(200), 'three')
  assert.deepEqual([gate.sample(new Uint8Array(5), 'three'), ...look(...times(2, 'three'))], [false, '', ''])
})

/** A gate, and `look`, which shows it the same scene `count` times and returns its answers. */
function looker(options?: PageGateOptions) {
  const gate = createPageCaptureGate(options)
  const look = (count: number, scene: Scene, preview = false) =>
    times(count, picture(scene)).map((each) => gate.sample(each, { preview }).state)
  return { gate, look }
}
const isPhoto = (state: string) => state === 'ready'
const SIDE = { lamp: (x: number) => 0.1 + 0.6 * x }
const CORNER = { lamp: (x: number, y: number) => 0.7 * Math.exp(-((x - 0.3) ** 2 + (y - 0.2) ** 2) / 0.2) }
const ABOVE = { lamp: () => 0.3 }

test('whatever comes to lie still on the empty stand is photographed once, however light the stand is', () => {
  for (const stand of [40, 90, 200, 225]) {
    const { look } = looker()
    assert.deepEqual(look(5, { stand }), [...times(4, 'calibrating'), 'empty'])
    assert.deepEqual(look(6, { stand, pupil: 1 }), ['moving', ...times(3, 'stabilizing'), 'ready', 'remove'])
    assert.deepEqual(look(4, { stand }), ['clearing', 'clearing', 'empty', 'empty'])
    for (const lit of [ABOVE, SIDE, CORNER]) assert.deepEqual(look(9, { stand, ...lit }), times(9, 'empty'))
  }
})

test('the same worksheet of thirty pupils makes thirty photos if the stand is empty in between, and else only one', () => {
  const pupils = Array.from({ length: 30 }, (_, at) => ({ pupil: at + 1 }))
  const { look } = looker()
  look(5, {})
  assert.equal(pupils.flatMap((sheet) => [...look(6, sheet), ...look(3, {})]).filter(isPhoto).length, 30)
  assert.equal(pupils.flatMap((sheet) => look(6, sheet)).filter(isPhoto).length, 1)
})

test('a photographed sheet that is pushed, turned or covered by another one makes no photo', () => {
  for (const touched of [{ push: 2 }, { push: 60 }, { turn: 0.1 }, { pupil: 2 }, { pupil: 2, push: 30, turn: 0.05 }, { ...SIDE }]) {
    const { gate, look } = looker()
    look(5, {})
    look(5, { pupil: 1 })
    assert.deepEqual(look(9, { pupil: 1, ...touched }), times(9, 'remove'))
    assert.equal(gate.isTaken(), true)
    assert.equal(isUntouched(picture({ pupil: 1, ...touched }), picture({ pupil: 1 })), false)
  }
})

test('a sheet that lies there before papers are collected is taken neither for the empty stand nor for a paper', () => {
  const { gate, look } = looker()
  gate.begin()
  assert.deepEqual(look(7, { pupil: 1 }).slice(-3), times(3, 'covered'))
  assert.deepEqual(look(5, {}).at(-1), 'empty')
  assert.deepEqual(look(5, { pupil: 1 }).at(-1), 'ready')
  // The next collection begins while the last sheet of this one still lies there.
  gate.begin()
  assert.deepEqual(look(5, { pupil: 1 }), times(5, 'covered'))
  // Somebody says that this sheet is the empty stand, and then takes it away.
  gate.learn()
  assert.deepEqual(look(5, { pupil: 1 }).at(-1), 'empty')
  assert.deepEqual(look(9, {}).filter(isPhoto), [])
  assert.deepEqual(look(5, { pupil: 2 }).at(-1), 'ready')
})

test('a sheet that is laid down during a pause is not due after it, and one that was due before still is', () => {
  const { look } = looker()
  look(5, {})
  look(2, { pupil: 1 })
  assert.deepEqual(look(5, { pupil: 1 }, true), times(5, 'preview'))
  assert.equal(look(3, { pupil: 1 }).at(-1), 'ready')
  look(3, {}, true)
  look(5, { pupil: 2 }, true)
  assert.deepEqual(look(5, { pupil: 2 }), times(5, 'unclear'))
  look(3, {})
  assert.equal(look(5, { pupil: 3 }).at(-1), 'ready')
})

test('a photo that failed is due again, and what came while nobody looked has to be taken away', () => {
  const { gate, look } = looker()
  look(5, {})
  look(4, { pupil: 1 })
  gate.again()
  assert.deepEqual(look(4, { pupil: 1 }), [...times(3, 'stabilizing'), 'ready'])
  gate.distrust()
  assert.deepEqual(look(5, { pupil: 1 }), times(5, 'unclear'))
  look(3, {})
  gate.hold()
  assert.deepEqual(look(2, { pupil: 2 }), ['remove', 'remove'])
})

test('a class in a hurry leaves the stand empty for one look, after which only the sheet that was photographed is none', () => {
  const { look } = looker()
  look(5, {})
  look(5, { pupil: 1 })
  assert.deepEqual([...look(1, {}), ...look(5, { pupil: 2 })], ['clearing', 'moving', ...times(3, 'stabilizing'), 'ready'])
  assert.deepEqual([...look(1, {}), ...look(6, { pupil: 2 })].filter(isPhoto), [])
  assert.equal(look(1, { pupil: 2 })[0], 'remove')
})

test('a sheet that came out of its turn has to go, and the right one, or the same one again, may come just as quickly', () => {
  for (const pupil of [1, 2]) {
    const { gate, look } = looker()
    look(5, {})
    look(5, { pupil: 1 })
    gate.distrust()
    assert.deepEqual(look(20, { pupil: 1 }), times(20, 'unclear'))
    assert.deepEqual([...look(1, {}), ...look(9, { pupil })].filter(isPhoto), ['ready'])
    // It was taken away already, and the next one comes before anybody has looked again.
    look(3, {})
    gate.distrust()
    assert.deepEqual(look(5, { pupil }), times(5, 'unclear'))
  }
})

test('real type on a light table is a sheet too, and never the stand', () => {
  const pale = { stand: 205, ink: 190 }
  const { gate, look } = looker()
  look(5, pale)
  assert.deepEqual(look(12, { ...pale, pupil: 1 }).filter(isPhoto), ['ready'])
  gate.reset()
  assert.equal(look(6, { ...pale, ink: 100, pupil: 1 }).at(-1), 'covered')
})

test('a photographed sheet stays known when the light goes and when nobody has looked for a while', () => {
  const { gate, look } = looker()
  look(5, {})
  look(5, { pupil: 1 })
  for (const share of [0.5, 0.05, 0, 1]) {
    assert.deepEqual(look(6, { pupil: 1, lamp: () => share - 1 }), times(6, 'remove'), `${share}`)
    assert.equal(gate.isChanged(), false)
  }
  gate.unseen()
  look(6, { pupil: 1, lamp: () => -1 })
  assert.equal(gate.isTaken(), true)
  assert.equal(look(1, { pupil: 1 })[0], 'remove')
  gate.unseen()
  assert.equal(look(6, { pupil: 2, push: 9 }).at(-1), 'unclear')
  assert.equal(gate.isTaken(), false)
})

test('a lamp that flickers and an exposure that sways keep neither the stand from being learnt nor a sheet from its photo', () => {
  const { look } = looker()
  const sway = (pupil: number) =>
    [...times(8, 0).keys()].flatMap((at) =>
      look(1, { stand: 170, pupil, lamp: (_, y) => 0.08 * Math.sin(at * 2) + 0.04 * Math.sin(y * 6 + at * 2.5) }),
    )
  assert.equal(sway(0).at(-1), 'empty')
  assert.deepEqual(sway(1).filter(isPhoto), ['ready'])
})

test('a sheet on top of the last one is told from it, and is due once it lies there alone', () => {
  const { gate, look } = looker()
  look(5, {})
  look(9, { pupil: 1 })
  assert.equal(gate.hasLainLong(), false)
  assert.equal(look(90, { pupil: 1 }).at(-1), 'remove')
  assert.deepEqual([gate.isChanged(), gate.hasLainLong()], [false, true])
  assert.equal(look(6, { pupil: 2, push: 9 }).at(-1), 'remove')
  assert.equal(gate.isChanged(), true)
  look(2, {})
  assert.equal(look(5, { pupil: 2 }).at(-1), 'ready')
})

test('whoever cannot clear the stand, since it only looks different, may say so', () => {
  const { gate, look } = looker()
  look(5, {})
  look(6, { pupil: 1 })
  assert.equal(look(90, { pupil: 2, push: 9 }).at(-1), 'covered')
  assert.equal(gate.isTaken(), true)
  gate.learn()
  assert.equal(look(5, { pupil: 2, push: 9 }).at(-1), 'empty')
})

test('a camera that somebody has pushed learns its stand anew, and takes no sheet for it', () => {
  const { look } = looker()
  look(5, { camera: 0 })
  assert.equal(look(6, { camera: 25 }).at(-1), 'empty')
  assert.equal(look(5, { camera: 25, pupil: 1 }).at(-1), 'ready')
  assert.equal(look(3, { camera: 25 }).at(-1), 'empty')
})

test('a table with a pattern is no paper after a push to its camera, and only the first sheet on it may be taken for that', () => {
  const cloth = { camera: 0, pattern: 90 }
  const { gate, look } = looker()
  assert.equal(look(5, cloth).at(-1), 'covered')
  gate.learn()
  look(5, cloth)
  assert.deepEqual(look(12, { ...cloth, pupil: 1 }).filter(isPhoto), ['ready'])
  look(3, cloth)
  assert.deepEqual(look(12, { ...cloth, camera: 25 }).slice(-5), times(5, 'covered'))
  // It was no push, since the stand is where it was.
  assert.equal(look(3, cloth).at(-1), 'empty')
  assert.deepEqual(look(12, { ...cloth, camera: 25 }).filter(isPhoto), ['ready'])
})

test('an arm that somebody holds over the stand is no paper, and a book whose pages still rise is one', () => {
  const { gate, look } = looker({ threshold: 5, motionResetThreshold: 10 })
  look(5, {})
  const held = times(16, 0).map((_, at) => gate.sample(picture({ arm: 600 + 4 * Math.sin(at) })).state)
  assert.deepEqual(held.filter(isPhoto), [])
  look(3, {})
  const rising = times(5, 0).map((_, at) => gate.sample(picture({ pupil: 1, push: 3 * at })).state)
  assert.equal(rising.at(-1), 'ready')
})

test('a picture that trembles or shakes delays the photo of a paper no longer than it must', () => {
  const { gate, look } = looker({ stableFrames: 3, clearFrames: 2, threshold: 5, motionResetThreshold: 10 })
  look(4, {})
  const still = picture({ pupil: 1 })
  const trembling = still.map((grey, at) => grey + (at % 2 ? 11 : -11))
  const shaken = still.map((grey, at) => grey + (at % 2 ? 7 : -7))
  const seen = [still, still, shaken, still, trembling, still, still, still, still].map((frame) => gate.sample(frame).state)
  assert.deepEqual(seen, ['moving', 'stabilizing', 'stabilizing', 'stabilizing', 'moving', 'moving', 'stabilizing', 'stabilizing', 'ready'])
})

test('a paper is known again in another light', () => {
  const written = Uint8Array.from({ length: POINTS }, (_, at) => (at % 7 ? 220 : 30))
  const darker = written.map((grey) => grey - 20)
  const other = written.map((grey, at) => (at < 50 ? 250 - grey : grey))
  assert.deepEqual(
    [darker, other, new Uint8Array(3)].map((each) => similarFingerprint(fingerprint(written), fingerprint(each))),
    [true, false, false],
  )
  assert.equal(similarFingerprint(new Uint8Array(), new Uint8Array()), false)
})
