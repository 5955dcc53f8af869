import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import type { ScreenAnswer, ScreenQuestion, ScreenQuiz } from '../../shared/screen-quiz'
import { createPlay, type PlayNeeds } from './quiz-play'

const question = (id: string, details: Partial<ScreenQuestion> = {}) =>
  ({ id, type: 'single', displayOnly: false, ...details }) as ScreenQuestion

/** A quiz of two questions, and a school that takes every answer unless it is told otherwise. */
function open(context: TestContext, details: Partial<ScreenQuiz> = {}) {
  context.mock.timers.enable({ apis: ['setTimeout', 'Date'] })
  const quiz = {
    classId: '1',
    revision: 1,
    state: 'running',
    sessionId: 's',
    questions: [question('a'), question('b')],
    timePerQuestion: 120,
    ...details,
  } as ScreenQuiz
  const sent: string[] = []
  const result = { isCorrect: true, isFirstCorrect: false, score: 2, correctAnswer: 'A' }
  const school: Pick<PlayNeeds, 'submit'> = { submit: async () => ({ success: true, result }) }
  const play = createPlay({
    submit(answer: ScreenAnswer) {
      const { questionId, studentCode, answer: chosen, answerTime } = answer
      sent.push(`${questionId} ${studentCode} ${chosen} ${answerTime}`)
      return school.submit(answer)
    },
    async begin() {
      sent.push('begin')
      return { success: true }
    },
    steadyNow: () => Date.now(),
    changed() {},
    turned() {},
  })
  play.take(quiz)
  const answer = (code = '101', chosen = 'A') => {
    play.choose(chosen)
    play.enterCode(code)
  }
  const pass = async (ms: number) => {
    context.mock.timers.tick(ms)
    play.look()
    for (let turn = 0; turn < 10; turn++) await Promise.resolve()
  }
  return { play, quiz, sent, school, answer, pass }
}

test('each answer is sent once: by the pupil, or by the end of its time', async (context) => {
  const { play, sent, answer, pass } = open(context)
  await play.send()
  assert.equal(play.state.message, '请输入完整的3位操作码')
  answer('1x0')
  assert.equal(play.state.code, '10')
  await pass(20_000)
  answer()
  await Promise.all([play.send(), play.send()])
  assert.deepEqual(sent, ['a 101 A 20'])
  await pass(3000)
  assert.deepEqual([play.state.index, play.state.answer, play.state.code], [1, '', ''])

  answer('102', 'B')
  await pass(120_000)
  assert.deepEqual(sent.slice(1), ['b 102 B 120'])
  // The last question stays, for the next pupil; nobody has answered it since.
  await pass(3000)
  await pass(130_000)
  assert.deepEqual([play.state.index, sent.length], [1, 2])
})

test('a result that somebody touches away turns the page at once, and leaves the next pupil alone', async (context) => {
  const { play, sent, answer, pass } = open(context)
  for (const [index, code] of ['101', '102', '103'].entries()) {
    answer(code)
    await play.send()
    await pass(1000)
    play.closeResult()
    // The second touch of two finds nothing to close.
    play.closeResult()
    assert.deepEqual([play.state.index, play.state.result, play.state.code], [1, undefined, ''], code)
    answer('104', 'B')
    await pass(2500)
    assert.deepEqual([play.state.answer, play.state.code, sent.length], ['B', '104', index + 1])
  }
  await play.send()
  await pass(2500)
  assert.equal(play.state.result?.score, 2, 'the results before do not take this one away')
})

test('the next pupil does not put a code to an answer that is on its way', async (context) => {
  const { play, school, answer } = open(context)
  let refuse = () => {}
  school.submit = () =>
    new Promise((resolve) => {
      refuse = () => resolve({ success: false, message: '网络错误，请重试' })
    })
  answer('101')
  const sending = play.send()
  play.enterCode('102')
  refuse()
  await sending
  assert.deepEqual([play.state.code, play.state.answer], ['101', 'A'])
  play.enterCode('102')
  assert.equal(play.state.code, '102')
})

test('an answer that may have arrived is not sent again by itself', async (context) => {
  const { play, sent, school, answer, pass } = open(context)
  school.submit = async () => ({ success: false, message: '可能已经提交', isUncertain: true })
  answer()
  await play.send()
  await pass(130_000)
  assert.deepEqual([sent.length, play.state.message, play.state.code], [1, '可能已经提交', '101'])
  await play.send()
  assert.equal(sent.length, 2)
})

test('a new quiz begins at its first question, whatever the last one was about to do', async (context) => {
  const { play, quiz, answer, pass } = open(context)
  answer()
  await play.send()
  play.take({ ...quiz, revision: 2 })
  await pass(3000)
  assert.deepEqual([play.state.index, play.state.result], [0, undefined])
  // News of the same quiz leaves everybody where they are.
  play.show(1)
  play.take({ ...quiz, revision: 2, submitted: 5 })
  assert.equal(play.state.index, 1)
  play.take({ ...quiz, revision: 3, questions: [question('c', { displayOnly: true })] })
  assert.deepEqual([play.canAnswer(), play.state.deadline], [false, 0])
})

test('a class begins a quiz once, and can do so again when it does not come', async (context) => {
  const { play, quiz, sent, pass } = open(context, { state: 'received', mayStart: true })
  await Promise.all([play.start(), play.start()])
  await play.start()
  assert.deepEqual([sent, play.state.isBegun], [['begin'], true])
  await pass(10_000)
  await play.start()
  assert.equal(sent.length, 2)
  play.take({ ...quiz, revision: 2, state: 'running' })
  assert.equal(play.state.isBegun, false)
})
