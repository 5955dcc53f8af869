import assert from 'node:assert/strict'
import { test } from 'node:test'
import { chinaClock, chinaMoment } from '../../desktop/shared/china-time'
import { config, create, details, type ExamSession, extend, followClock, presets, restore, snapshot, timer } from './exam-display-model'

const at = (clock: string) => chinaMoment('2026-06-20', clock)
const form = { stage: 'middle', name: '期末考试', subject: '数学', duration: '90', room: '七年级（3）班' }

function begin(raw: object = form, now = at('09:00')): ExamSession {
  const exam = create(raw, { now })
  assert.ok(exam.success)
  return exam.result
}

const complaint = (raw: object) => config({ ...form, ...raw }).message

test('a form is refused with the first thing that is missing', () => {
  const tooLong = '考试时长请填写 1 至 480 的整数分钟'
  const cases: [object, string | undefined][] = [
    [{ duration: '480' }, undefined],
    [{ duration: '481', subject: '' }, tooLong],
    [{ duration: 0 }, tooLong],
    [{ duration: '12.5' }, tooLong],
    [{ duration: '' }, tooLong],
    [{ subject: '  ' }, '请填写考试科目和考试名称'],
    [{ roomNumber: '01', showRoomNumber: true }, undefined],
    [{ roomNumber: '000', showRoomNumber: true }, '请填写有效试室编号，例如01或12'],
    [{ roomNumber: 'abc' }, undefined],
    [{ showCandidatePrefix: true }, '请填写准考证号的共用前缀'],
    [{ paperPages: '1000', showPaperPages: true }, '请填写试卷页数（1至999）'],
    [{ answerCardPages: '-1', showAnswerCardPages: true }, '请填写答题卡页数（1至999）'],
  ]
  for (const [raw, message] of cases) assert.equal(complaint(raw), message, JSON.stringify(raw))
})

test('an exam starts now or later today', () => {
  const start = (startTime: string, startMode = 'scheduled') => create(form, { now: at('08:00'), startMode, startTime })
  const exam = start('09:30')
  assert.ok(exam.success)
  assert.deepEqual([chinaClock(exam.result.startAt), chinaClock(exam.result.endAt)], ['09:30', '11:00'])
  assert.equal(start('07:30').message, '今天此时间已过去，请选择稍后时间或立即开始')
  assert.equal(start('24:00').message, '开考时间无效')
  assert.equal(start('7:30').message, '请选择今天的开考时间')
  assert.equal(start('', 'soon').message, '开始方式无效')
})

test('an exam tells how it stands, and warns before its end', () => {
  const session = begin()
  const seen = (clock: string, exam = session) => {
    const { status, remaining, warning } = snapshot(exam, at(clock))
    return [status, timer(remaining), warning]
  }
  assert.deepEqual(seen('08:58'), ['waiting', '02:00', ''])
  assert.deepEqual(seen('09:00'), ['running', '90:00', ''])
  assert.equal(snapshot(session, at('10:15') - 500).warning, '')
  assert.deepEqual(seen('10:15'), ['running', '15:00', 'fifteen'])
  assert.deepEqual(seen('10:25'), ['running', '05:00', 'five'])
  assert.deepEqual(seen('10:25', { ...session, reminders: false }), ['running', '05:00', ''])
  assert.deepEqual(seen('10:30'), ['ended', '00:00', ''])
  assert.deepEqual(seen('09:10', { ...session, endedAt: at('09:05') }), ['ended', '00:00', ''])
  assert.equal(snapshot(session, at('09:45')).progress, 0.5)
})

test('whoever is already writing has as much time left as before when the clock is set', () => {
  const session = begin()
  const remaining = (clock: string, moved: number) => {
    const now = at(clock) + moved
    return timer(snapshot(followClock(session, moved, now), now).remaining)
  }
  assert.deepEqual([remaining('09:30', -3_600_000), remaining('09:30', 600_000)], ['60:00', '60:00'])
  assert.equal(remaining('08:50', 300_000), '05:00', 'it begins when the clock says so')
})

test('more time is given up to eight hours, and never to an exam that was ended', () => {
  const longer = extend(begin({ ...form, duration: 475 }))
  assert.ok(longer.success)
  assert.deepEqual([longer.result.duration, chinaClock(longer.result.endAt)], [480, '17:00'])
  assert.equal(extend(longer.result).message, '延时后总时长不能超过480分钟')
  assert.equal(extend({ ...begin(), endedAt: 1 }).message, '当前考试已结束')
})

test('what was stored comes back only when it is an exam', () => {
  const session = begin()
  const stored = (changes: object) => restore(JSON.parse(JSON.stringify({ ...session, ...changes })))
  assert.deepEqual(stored({}), session)
  assert.equal(stored({ id: 'x'.repeat(150) })?.id.length, 100)
  const { startAt } = session
  const broken = [{ endAt: startAt + 30_000 }, { endAt: startAt + 481 * 60_000 }, { endedAt: -1 }, { startAt: 'now' }, { subject: '' }]
  for (const changes of broken) assert.equal(stored(changes), undefined)
  assert.equal(restore(null), undefined)
})

test('details are shown as they are read out', () => {
  const shown = { showRoomNumber: true, showPaperPages: true, showAnswerCardPages: true, showCandidatePrefix: true }
  const exam = begin({ ...form, ...shown, roomNumber: '03', paperPages: '004', answerCardPages: 2, candidatePrefix: '0012026' })
  assert.deepEqual(
    details(exam).map(({ value }) => value),
    ['第03试室', '0012026', '4页', '2页'],
  )
  assert.deepEqual(details(begin()), [])
  assert.deepEqual([timer(59.2), timer(-3), timer(Number.NaN), timer(28_800)], ['01:00', '00:00', '00:00', '480:00'])
  assert.equal(presets.find(({ id }) => id === 'middle-1')?.subject, '数学')
})
