import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { QuizBankQuestion } from '../../questions/shared/question-library'
import type { PresentationState, QuizSnapshot } from './channels'
import type { AnswerDeviceView, QuizDeviceView } from './devices'
import { answersOf, figuresOf, timeLeft } from './distribution'
import { faultOfConfiguration, findDevices, managedDevices } from './managed-devices'
import { overlayView } from './overlay-view'
import { emptySlot, numberBeside } from './question-slot'
import { questionSpec } from './question-spec'
import type { AnswerMode, QuizAnswer, QuizQuestion } from './quiz'

const question = (questionType: string, ...keys: string[]) =>
  ({ id: '7', questionType, options: keys.map((key) => ({ key, text: '' })) }) as QuizBankQuestion

test('a library says how its question is answered, under whatever name', () => {
  const specs: [QuizBankQuestion | undefined, string][] = [
    [question('truefalse'), 'boolean TF'],
    [question('True_False', 'A', 'B'), 'boolean TF'],
    [question('判断题'), 'boolean TF'],
    [question('numeric', 'A', 'B'), 'number '],
    [question('Multiple_Choice', 'a', '', 'c'), 'multiple ABC'],
    [question('single', 'A', 'B', 'C', 'D'), 'single ABCD'],
    [question('single', 'A'), 'undefined undefined'],
    [undefined, 'undefined undefined'],
  ]
  for (const [asked, spec] of specs) {
    const found = questionSpec(asked)
    assert.equal(`${found?.mode} ${found?.keys.join('')}`, spec)
  }
})

/** A class that has given these answers, in this order. */
function asked(mode: AnswerMode, keys: string, given: string[], correctAnswer = ''): QuizSnapshot {
  const options: Record<string, number> = {}
  for (const answer of given) for (const key of mode === 'multiple' ? answer : [answer]) options[key] = (options[key] ?? 0) + 1
  const participants = given.map((_, index) => ({ id: `d${index}`, name: `${index + 1}号`, person: '', bindingType: 'seat' }))
  const answers = Object.fromEntries(given.map((answer, index) => [`d${index}`, { answer } as QuizAnswer]))
  const current = { id: 'q', number: '1', mode, keys: [...keys], source: 'number', sourceId: '', participants, answers, correctAnswer }
  const correct = correctAnswer ? given.filter((answer) => answer === correctAnswer).length : null
  return {
    devices: [{ name: '1号', enabled: true }, { name: '', enabled: true }, { name: '3号' }] as QuizDeviceView[],
    current: current as unknown as QuizQuestion,
    statistics: { total: given.length, expected: given.length, unanswered: 0, options, correct },
  } as QuizSnapshot
}

test('the class sees how it has answered the question on view', () => {
  const rows = (snapshot: QuizSnapshot, slot = emptySlot()) =>
    figuresOf(slot, snapshot)
      .distribution.map(({ label, percent, isMost, correct }) => `${label}:${percent}${isMost ? '!' : ''}${correct ? '√' : ''}`)
      .join(' ')

  const ten = asked('single', 'ABCD', [...'AAAABBBBCC'], 'B')
  assert.equal(rows(ten), 'A:40! B:40!√ C:20 D:0')
  assert.equal(figuresOf(emptySlot(), ten).correct, '正确 4 人 · 40%')
  assert.equal(rows(asked('multiple', 'ABC', ['AB', 'B'], 'AB')), 'A:50√ B:100!√ C:0')
  assert.equal(rows(asked('number', '', ['-3.5', '12', '7', '12'])), '-3.5:25 7:25 12:50!')
  assert.equal(rows(asked('boolean', 'TF', ['T', 'F', 'T'])), '对:67! 错:33')
  assert.deepEqual(
    answersOf(asked('boolean', 'TF', ['T', 'F']).current as QuizQuestion).map(({ answer }) => answer),
    ['对', '错'],
  )

  // A question that was not asked has no answers yet.
  const other = figuresOf(emptySlot('2'), ten)
  assert.deepEqual([other.item, other.total, other.expected, other.unit, other.correct], [undefined, 0, 1, '人', ''])
  assert.equal(rows(ten, emptySlot('2')), 'A:0 B:0 C:0 D:0')
  const group = { ...ten, devices: [{ name: '三组', enabled: true, bindingType: 'group' }] as QuizDeviceView[] }
  assert.equal(figuresOf(emptySlot('2'), group).unit, '份')
})

test('time runs out at zero, and numbers count on from what a teacher has typed', () => {
  assert.deepEqual(
    [300_000, 299_001, 61_000, 1, 0, -5000].map((left) => timeLeft(left, 0)),
    ['05:00', '05:00', '01:01', '00:01', '00:00', '00:00'],
  )
  assert.deepEqual(
    [numberBeside('12', 1), numberBeside('第二题', 1), numberBeside('3-2', -1), numberBeside('1', -1)],
    ['13', '2', '2', '1'],
  )
})

test('one list has the devices of the class, of this PC and those found around it', () => {
  const hardware = (id: string, given: Partial<AnswerDeviceView>) => ({ id, kind: 'ESP32', ...given }) as AnswerDeviceView
  const assignment = (id: string, name: string, given: Partial<QuizDeviceView> = {}) => ({ id, name, ...given }) as QuizDeviceView
  const devices = managedDevices({
    serverId: 'here',
    devices: [assignment('a', '10号', { person: '王一诺' }), assignment('old', '2号', { online: true, protocol: 1 })],
    hardware: {
      devices: [
        hardware('a', { name: '10号', bound: true, online: true, ownerServerId: 'here' }),
        hardware('b', { name: '3号', bound: true, paused: true }),
      ],
      discovered: [
        hardware('a', { name: '', bound: true, online: true }),
        hardware('new', { present: true }),
        hardware('theirs', { present: true, ownerServerId: 'there' }),
      ],
    },
  })
  assert.deepEqual(
    devices.map(({ id, name, status, isForeign, isOffered }) => [id, name, status, isForeign, isOffered].join(' ')),
    [
      'old 2号 online false false',
      'b 3号 paused false false',
      'a 10号 online false true',
      'new  discovered false true',
      'theirs  discovered true true',
    ],
  )
  const found = (text: string, status: Parameters<typeof findDevices>[1]['status'] = '') =>
    findDevices(devices, { text, status }).map(({ id }) => id)
  assert.deepEqual([found('一诺'), found('esp32', 'discovered'), found('9号')], [['a'], ['new', 'theirs'], []])
})

test('a board is only told of a network that it can join', () => {
  const fault = ([ssid, password]: readonly [string, string]) =>
    faultOfConfiguration({ ssid, password, mode: 'ir', irPin: 15, targetClassKey: '', targetClassName: '' }, (text) =>
      Buffer.byteLength(text),
    )
  const fit = [
    ['教室', ''],
    ['教室', '12345678'],
    ['教室', 'a'.repeat(63)],
    ['教室', 'aF'.repeat(32)],
  ] as const
  const unfit = [
    ['教室'.repeat(6), ''],
    ['教室', '1234567'],
    ['教室', 'x'.repeat(64)],
    ['教室', 'a'.repeat(65)],
  ] as const
  assert.deepEqual(
    fit.map((given) => fault(given)),
    ['', '', '', ''],
  )
  assert.ok(unfit.every((given) => fault(given)))
})

test('above slides, one button does what comes next', () => {
  const state = (details: Partial<PresentationState>) =>
    ({
      available: true,
      config: { number: '3', mode: 'single', keys: ['A', 'B'] },
      current: null,
      statistics: { total: 2, expected: 5, options: { A: 2 } },
      ...details,
    }) as PresentationState
  const current = (status: 'active' | 'ended', mode: AnswerMode, keys: string[] = []) => ({ id: 'q', status, mode, keys, deadline: null })
  const shown: [Partial<PresentationState>, string][] = [
    [{ available: false, config: null }, '第 1 题 A2 B0 C0 D0 待开始 请选择题目 undefined'],
    [{}, '第 3 题 A2 B0 待开始 开始答题 start'],
    [{ current: current('active', 'boolean', ['T', 'F']) }, '第 3 题 ✓0 ×0 作答中 结束答题 stop'],
    [
      { current: current('ended', 'number'), statistics: { total: 2, expected: 5, options: { '7': 2 } } },
      '第 3 题 72 已结束 重新开始 restart',
    ],
  ]
  for (const [details, words] of shown) {
    const { title, options, phase, main } = overlayView(state(details))
    const counts = options.map(({ label, count }) => `${label}${count}`).join(' ')
    assert.equal([title, counts, phase, main.text, `${main.action}`].join(' '), words)
  }
  // What most pupils gave is there, however many others gave something else.
  const options = { 1: 1, 2: 1, 3: 1, 4: 1, 5: 1, 6: 1, 7: 1, 40: 9, '-2.5': 2 }
  const crowded = overlayView(state({ current: current('active', 'number'), statistics: { total: 18, expected: 20, options } }))
  assert.equal(crowded.options.map(({ label }) => label).join(' '), '-2.5 1 2 3 4 5 6 40')
  assert.deepEqual([timeLeft(62_000, 0, 1), timeLeft(500, 0, 1), timeLeft(0, 900, 1)], ['1:02', '0:01', '0:00'])
})
