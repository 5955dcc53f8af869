/*
 * Checks the tracker, the corrections and the fitting of pictures with small numbers that can be
 * worked out by hand. The steps of the first test share one tracker, so their order matters.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Box, PersonDetection } from '../../shared/person-detection'
import { annotate, type CountedFrame, fitPicture, frameKey, NONE, trainingSamples } from './annotations'
import { createPersonTracker } from './person-tracker'

const person = (...bbox: Box): PersonDetection => ({ bbox, score: 0.9, className: 'head', pointId: 1, counted: true })
const size = { width: 1920, height: 1080 }

test('somebody who is not seen for a moment keeps a box, and is known again', () => {
  const track = createPersonTracker()
  const one = person(100, 100, 140, 140)
  const ids = (...seen: PersonDetection[]) => track(seen, size).map(({ trackId, missed }) => [trackId, missed])
  // The third box covers no area and gets no track, which is why two people come back from three
  // detections.
  assert.deepEqual(ids(one, person(900, 100, 940, 140), person(5, 5, 5, 5)), [
    [1, 0],
    [2, 0],
  ])
  // The first of two that are alike takes the known place.
  const beside = person(104, 100, 144, 140)
  // Number 1 goes to the first detection, so the second one, though closer to the old box, starts
  // as 3. Nobody lies near 2, which has now missed one picture.
  assert.deepEqual(ids(beside, person(101, 100, 141, 140)), [
    [1, 0],
    [2, 1],
    [3, 0],
  ])
  const missed = () => ids().map(([id, count]) => `${id}:${count}`)
  // Number 2 started one miss ahead, so it goes one picture earlier than the others: a fourth miss
  // ends a track.
  assert.deepEqual([missed(), missed(), missed(), missed()], [['1:1', '2:2', '3:1'], ['1:2', '2:3', '3:2'], ['1:3', '3:3'], []])
  track([one], size)
  // The left edge moves from 100 towards 104: 100 * 0.28 + 104 * 0.72 = 102.88.
  assert.deepEqual(track([beside], size)[0]?.bbox, [102.88, 100, 142.88, 140])
})

test('a press on a picture corrects what was found, and only corrected pictures are learnt from', () => {
  const frame: CountedFrame = {
    ...{ timeMs: 2000, frameIndex: 50, personCount: 2, tilesUsed: 1, bodySupplementCount: 0 },
    detections: [person(0, 0, 100, 100), person(50, 50, 150, 150)],
  }
  // The point lies on the edge of the first box and inside the second. Edges count as inside, and
  // the later box wins.
  const wrong = annotate(frame, NONE, 100, 100)
  assert.deepEqual(wrong.falsePositiveIndexes, [1])
  assert.deepEqual(annotate(frame, wrong, 10, 10).falsePositiveIndexes, [0, 1])
  assert.deepEqual(annotate(frame, wrong, 60, 60), NONE)
  assert.deepEqual(annotate(frame, NONE, 200.123, 10).missedPoints, [{ x: 200.12, y: 10 }])

  const live = { ...frame, frameIndex: '实时1' }
  // Live pictures have words instead of a number, so their time becomes the key.
  assert.deepEqual([frameKey(frame), frameKey(live)], ['frame:50', 'time:2000'])
  const samples = trainingSamples([live, frame], new Map([['frame:50', wrong]]))
  assert.deepEqual([samples.length, samples[0]?.frameIndex, samples[0]?.annotations], [1, 50, wrong])

  assert.deepEqual(fitPicture({ width: 1000, height: 1000 }, { width: 2000, height: 1000 }), { scale: 0.5, left: 0, top: 250 })
})
