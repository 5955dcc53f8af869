import { letterOf } from '../../questions/shared/pushed-question'
import type { BankOption, QuizBankQuestion } from '../../questions/shared/question-library'
import type { AnswerMode } from './quiz'

/** How a question is answered: its mode, and the letters or digits among which pupils choose. */
export interface QuestionSpec {
  mode: AnswerMode
  keys: string[]
}

const TRUE_OR_FALSE = /judge|judgment|boolean|true[_-]?false|判断/
const NUMBER = /number|numeric|数值/
const MULTIPLE = /multiple|multi_choice|多选/

/** Copies of a library that this PC has kept for long have options without letters. */
export const keyOf = ({ key }: Pick<BankOption, 'key'>, index: number) => key || letterOf(index)
/** The options' keys in one word, as `answer-keys` holds them: `ABCD`. */
export const keysOf = ({ options }: Pick<QuizBankQuestion, 'options'>) => options.map(keyOf).join('')

/** How a library's question is answered; undefined where it does not say, and the teacher has to. */
export function questionSpec(question: Pick<QuizBankQuestion, 'questionType' | 'options'> | undefined): QuestionSpec | undefined {
  if (!question) return undefined
  const type = question.questionType.toLowerCase()
  if (TRUE_OR_FALSE.test(type)) return { mode: 'boolean', keys: ['T', 'F'] }
  if (NUMBER.test(type)) return { mode: 'number', keys: [] }
  const keys = question.options.map((option, index) => keyOf(option, index).toUpperCase())
  return keys.length < 2 ? undefined : { mode: MULTIPLE.test(type) ? 'multiple' : 'single', keys }
}

/** What the class reads for an answer: only right and wrong have words. */
export const answerText = (answer: string, mode: AnswerMode): string =>
  mode === 'boolean' ? (({ T: '对', F: '错' } as Record<string, string>)[answer] ?? answer) : answer
