import assert from 'node:assert/strict'
import { test } from 'node:test'
import { calledAmong } from '../../class-data/shared/pupils'
import { normalizeStudentPointsRewardPayload, type StudentPointsReward } from './reward'

const locate = (picture: string) => picture && `http://school${picture}`
const read = (raw: unknown) => normalizeStudentPointsRewardPayload(raw, locate, ({ name }) => name)

test('a reward is read from whatever the school calls its fields, within limits', () => {
  const cases: [raw: unknown, expected: Partial<StudentPointsReward>][] = [
    [
      'nonsense',
      { studentName: '同学', reason: '表现优秀', points: 5, durationMs: 18_000, repeatCount: 1, repeatIntervalMs: 1500, ranking: [] },
    ],
    [
      { points: 0, reward: { amount: '7', remark: '热心' } },
      { points: 7, reason: '热心' },
    ],
    [
      { payload: { student_name: 123, score: -3 }, score: 9 },
      { studentName: '123', points: -3 },
    ],
    [{ studentName: ' ', student: { name: '丁诺' } }, { studentName: '丁诺' }],
    [
      { durationSeconds: 2, repeatCount: 7, repeatIntervalMs: 100 },
      { durationMs: 3000, repeatCount: 5, repeatIntervalMs: 500 },
    ],
    [
      { durationMs: 9000, durationSeconds: 30, times: 2.9 },
      { durationMs: 9000, repeatCount: 2 },
    ],
    [
      { popup_duration: 20, repeatCount: 0, interval: '2' },
      { durationMs: 20_000, repeatCount: 1, repeatIntervalMs: 2000 },
    ],
    [{ pet: { avatar: '/cat.png', pet_type: 'cat', stage: 4 } }, { petImageUrl: 'http://school/cat.png', petType: 'cat', petStage: 4 }],
  ]
  for (const [raw, expected] of cases) assert.deepEqual({ ...read(raw), ...expected }, read(raw), JSON.stringify(raw))
})

test('the ranking is shown when wanted, with what the pupil has just got', () => {
  const ranking = [
    { name: '苏睿同学', total_points: 40 },
    { student_name: '丁诺', score: 30, rank: 7 },
    'nonsense',
    ...Array(20).fill({ change: 2 }),
  ]
  const shown = (beside: object) =>
    read({ name: '丁诺同学', points: 5, ranking, ...beside }).ranking.map(({ rank, name, delta }) => [rank, name, delta])
  assert.deepEqual(shown({ show_ranking: 'YES', rankingLimit: 4 }), [
    [1, '苏睿同学', 0],
    [7, '丁诺', 5],
    [3, '同学3', 0],
    [4, '同学4', 2],
  ])
  const lengths = [{ rankingLimit: 0 }, { rankingLimit: -2 }, { rankingLimit: 20 }].map(
    (limit) => shown({ showRanking: 1, ...limit }).length,
  )
  assert.deepEqual(lengths, [10, 1, 10])
  assert.deepEqual(shown({ showRanking: 'maybe' }), [])
})

test('of two pupils of one name the class reads who is praised, however the school names them', () => {
  const called = calledAmong(['7', '9'].map((id) => ({ id, name: '王芳', number: id })))
  const praised = (raw: object) => normalizeStudentPointsRewardPayload(raw, locate, called).studentName
  const ways = [{ student_id: 9, name: '王芳' }, { studentId: '9', studentName: '王芳同学' }, { student: { id: 9, name: '王芳' } }]
  assert.deepEqual(ways.map(praised), ['王芳 9号', '王芳 9号', '王芳 9号'])
  assert.equal(praised({ student_id: 5, name: '丁诺同学' }), '丁诺同学')
})
