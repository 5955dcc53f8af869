import assert from 'node:assert/strict'
import { test } from 'node:test'
import { cameraProfile, noCamera, tileGrid } from './camera-profile'
import { boxInPicture, countUnmatched, evidenceLabel, marksOf, portraitBox, portraitSize } from './evidence'
import { type PersonDetectionResult, readDetectionResult, type SeatedDetection } from './person-detection'

const read = (said: object) => readDetectionResult({ success: true, ...said }) as PersonDetectionResult
const seated = (said: object) => read({ results: [{ studentId: 1, ...said }] }).results[0] as SeatedDetection
const picture = { width: 1000, height: 500 }

test('a pupil is cut out by the box that the program names, else around the head, and never beyond the picture', () => {
  for (const [said, expected] of [
    [{ cropBox: [100, 100, 300, 200] }, [100, 100, 300, 200]],
    [{ metadata: { cropBox: [0.1, 0.2, 0.3, 0.4] }, cropBox: [0, 0, 9, 9] }, [100, 100, 300, 200]],
    [{ bbox: [499, 249, 501, 251] }, [470, 226, 530, 282]],
    [{ cropBox: [1400, 700, 1500, 800] }, [999, 499, 1000, 500]],
    [{ cropBox: [1, 2, 3] }, undefined],
  ] as const) {
    assert.deepEqual(portraitBox(seated(said), picture), expected)
  }
  assert.deepEqual(boxInPicture([20, 20, 40, 40], picture, { width: 2000, height: 1000 }), [10, 10, 20, 20])
  assert.deepEqual(portraitSize([0, 0, 400, 400]), { width: 160, height: 160 })
  assert.deepEqual(portraitSize([0, 0, 1, 900]), { width: 1, height: 200 })
})

test('everybody in the picture is marked once: pupils by name, others as not known', () => {
  const result = read({
    results: [{ studentName: '丁诺', seatNumber: '12', bbox: [10, 10, 20, 20], metadata: { pointId: 1, detectionCenter: [15, 15] } }],
    detections: [{ bbox: [10.2, 10, 20, 20] }, { bbox: [50, 50, 60, 60] }, { bbox: [70, 70, 80, 80], state: 'visual-candidate' }],
  })
  assert.deepEqual(
    marksOf(result, picture).map(({ label, colour }) => [label, colour]),
    [
      ['丁诺 · 座号12', '#f59e0b'],
      ['待核实', '#22c55e'],
      ['待核实', '#38bdf8'],
    ],
  )
  assert.deepEqual([countUnmatched(result, 0), countUnmatched(result, 1)], [2, 3])
  assert.equal(evidenceLabel(seated({ studentName: '丁诺', seatLabel: '2-3' })), '丁诺 · 座位2-3')
  assert.equal(evidenceLabel(seated({})), '待核实')
})

test('the better the camera is, the larger are the pictures, and the more parts they are cut into', () => {
  const taken = (width: number, height: number) => {
    const profile = cameraProfile({ width, height })
    return [profile.tier, profile.widest, tileGrid('auto', profile)]
  }
  assert.deepEqual(
    [taken(3840, 2160), taken(1920, 1080), taken(1280, 720), taken(640, 480)],
    [
      ['4k', 3840, 7],
      ['1080p', 1920, 6],
      ['low', 1280, 6],
      ['low', 960, 5],
    ],
  )
  assert.deepEqual([tileGrid('auto', noCamera), tileGrid('9', noCamera), tileGrid('3', noCamera)], [5, 7, 4])
})
