import { clockOf } from '../../desktop/shared/china-time'
import type { QuizShellStatistics, QuizSnapshot } from './channels'
import { isAbout, type QuestionSlot, specOf } from './question-slot'
import { answerText } from './question-spec'
import type { AnswerMode, QuizQuestion, QuizStatistics } from './quiz'

export interface DistributionRow {
  key: string
  label: string
  count: number
  /** The share of all answers, in whole numbers. */
  percent: number
  correct: boolean
  /** Nothing was chosen more often. */
  isMost: boolean
}

/** How the class has answered the question on view. */
export interface Figures extends Omit<QuizShellStatistics, 'distribution'> {
  mode: AnswerMode
  distribution: DistributionRow[]
  /** Undefined while the question on view was not asked. */
  item: QuizQuestion | undefined
}

const percentOf = (count: number, total: number) => (total ? Math.round((count * 100) / total) : 0)

/** The numbers that the class has given, the smallest first; only so many of them as there is room for, which most pupils gave. */
export function numbersGiven(options: QuizStatistics['options'], room = Number.POSITIVE_INFINITY): string[] {
  const mostFirst = Object.keys(options).sort((one, other) => (options[other] ?? 0) - (options[one] ?? 0))
  return mostFirst.slice(0, room).sort((one, other) => Number(one) - Number(other))
}

export function figuresOf(slot: QuestionSlot, snapshot: QuizSnapshot | undefined): Figures {
  const item = isAbout(slot, snapshot?.current) ? snapshot?.current : undefined
  const devices = snapshot?.devices ?? []
  const { total, unanswered, options, correct, expected } = (item && snapshot?.statistics) ?? {
    total: 0,
    unanswered: 0,
    options: {},
    correct: null,
    expected: devices.filter(({ name, enabled }) => name && enabled).length,
  }
  const unit = (item?.participants ?? devices).some(({ bindingType }) => bindingType === 'group') ? '份' : '人'
  const { mode, keys } = item ?? specOf(slot)
  const shown = mode === 'number' ? numbersGiven(options) : keys
  const right = mode === 'multiple' ? [...(item?.correctAnswer ?? '')] : [item?.correctAnswer]
  const most = Math.max(1, ...shown.map((key) => options[key] ?? 0))

  return {
    item,
    mode,
    total,
    expected,
    unanswered,
    unit,
    correct: correct === null ? '' : `正确 ${correct} ${unit} · ${percentOf(correct, total)}%`,
    distribution: shown.map((key) => {
      const count = options[key] ?? 0
      return {
        key,
        label: answerText(key, mode),
        count,
        percent: percentOf(count, total),
        correct: right.includes(key),
        isMost: count === most,
      }
    }),
  }
}

/** Everybody who takes part in a question, with what they have answered; empty for nothing yet. */
export const answersOf = ({ participants, answers, mode }: QuizQuestion) =>
  participants.map(({ id, name, person }) => ({ id, name, person, answer: answerText(answers[id]?.answer ?? '', mode) }))

/** The time that is left, `05:00`, or `5:00` with one digit for the minutes; it never falls below zero. */
export const timeLeft = (deadline: number, now: number, digits?: 1 | 2): string =>
  clockOf(Math.max(0, Math.ceil((deadline - now) / 1000)), digits)
