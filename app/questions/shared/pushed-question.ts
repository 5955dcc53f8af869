import { type Fields, fields, firstPresent, isFields, list } from '../../desktop/shared/read'

/** One question that a teacher has sent, as everything in the client knows it. */
export interface DesktopQuestion {
  id: string
  text: string
  /** The same with its layout; empty where the teacher sent plain text. */
  html: string
  /** `single`, `fill`, … see QUESTION_TYPES. Others pass through. */
  type: string
  subject: string
  options: QuestionOption[]
  answer: string
  answerHtml: string
  /** Where the pictures in the answer lie, each once. */
  answerAssets: string[]
  explanation: string
  /** Where the question's own pictures lie, each once: those beside the text first, then those in it. */
  assets: string[]
}

export interface QuestionOption {
  key: string
  text: string
}

export const QUESTION_TYPES: Readonly<Record<string, string>> = {
  single: '单选题',
  multiple: '多选题',
  truefalse: '判断题',
  fill: '填空题',
  short_answer: '简答题',
  open_ended: '解答题',
  display_only: '展示题',
  calculation: '计算题',
  composite: '综合题',
  matching: '连线题',
  ordering: '排序题',
}

export const MOST_PICTURES = 256
const MOST_OPTIONS = 12
/** Of any text as it was sent: its markup takes room, too. */
const LONGEST_TEXT = 20_000
const LONGEST_MARKUP = 100_000

/** Reads a question as schools send it, under whatever names. It never fails. */
export function normalizeQuestion(raw: unknown, index: number): DesktopQuestion {
  const html = asText(firstFilled(raw, 'question_html', 'questionHtml')).slice(0, LONGEST_MARKUP)
  const stem = asText(firstFilled(raw, 'question_text', 'questionText', 'question_content', 'content')) || html
  const answerHtml = asText(firstFilled(raw, 'answer_html', 'answerHtml')).slice(0, LONGEST_MARKUP)
  const places = [...list(fields(raw).assets).map(placeOf), ...pictureSources(html)]
  return {
    id: asText(firstPresent(raw, 'id', 'questionId') ?? index),
    text: plain(stem),
    html,
    type: asText(firstFilled(raw, 'question_type', 'questionType')) || 'single',
    subject: asText(firstPresent(raw, 'subject', 'subject_name')).slice(0, 40),
    options: optionsOf(fields(raw).options),
    answer: plain(firstPresent(raw, 'correct_answer', 'correctAnswer', 'answer')).slice(0, 10_000),
    answerHtml,
    answerAssets: distinct(pictureSources(answerHtml)),
    explanation: plain(firstFilled(raw, 'explanation', 'solution', 'analysis')),
    assets: distinct(places).map((place) => place.slice(0, 2000)),
  }
}

/** What a teacher's simple markup says, as plain text. */
export function plain(value: unknown): string {
  return asText(value)
    .slice(0, LONGEST_TEXT)
    .replace(/<(script|style)\b[^>]*>[\s\S]*?<\/\1\s*>/gi, '')
    .replace(/<br\s*\/?\s*>|<\/(?:p|div|li|tr)\s*>/gi, '\n')
    .replace(
      /<\/?(?:p|div|span|strong|b|em|i|u|sub|sup|ul|ol|li|table|thead|tbody|tr|td|th|img|a|script|style)(?:\s+[a-z][\w:-]*(?:\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'>]+))?)*\s*\/?>/gi,
      '',
    )
    .replace(/&(?:amp|lt|gt|quot|apos|nbsp);/g, (entity) => ENTITIES[entity] ?? '')
    .replace(/&#(?:(\d+)|[xX]([\da-fA-F]+));/g, (_, decimal?: string, hex?: string) => {
      const point = decimal ? Number(decimal) : Number.parseInt(hex ?? '', 16)
      return point >= 1 && point <= 0x10ffff ? String.fromCodePoint(point) : ''
    })
}

const ENTITIES: Readonly<Record<string, string>> = { '&amp;': '&', '&lt;': '<', '&gt;': '>', '&quot;': '"', '&apos;': "'", '&nbsp;': ' ' }

/** Any value as schools write texts: a list is one text too. */
export function asText(value: unknown): string {
  if (Array.isArray(value)) return value.map(asText).join('、').trim()
  return value === undefined || value === null || typeof value === 'object' ? '' : String(value).trim()
}

/** The first of the named fields that says something: neither empty, 0 nor false. */
export const firstFilled = (record: unknown, ...names: string[]): unknown =>
  names.map((name) => fields(record)[name]).find((value) => Boolean(value))

function optionsOf(given: unknown): QuestionOption[] {
  const options = typeof given === 'string' ? parse(given) : given
  const entries = isFields(options) ? Object.entries(options).map(([key, label]) => ({ key, label })) : list(options)
  return entries.slice(0, MOST_OPTIONS).map((option, index) => ({
    key: (asText(firstFilled(option, 'key')) || letterOf(index)).slice(0, 8),
    text: plain(isFields(option) ? firstPresent(option, 'label', 'text', 'content') : option).slice(0, 4000),
  }))
}

export const letterOf = (index: number) => String.fromCharCode(65 + index)

function parse(json: string): unknown {
  try {
    return JSON.parse(json)
  } catch {
    return []
  }
}

const placeOf = (asset: unknown) =>
  isFields(asset) ? asText(firstFilled(asset, 'publicUrl', 'public_url', 'url', 'sourceUrl', 'source_url')) : asText(asset)

/** Where the pictures in a piece of markup lie. One that is never closed ends with the next sign of markup, or all would be read again for each. */
export const pictureSources = (html: string): string[] =>
  [...html.matchAll(/<img\b[^<>]*?\ssrc\s*=\s*(?:"([^"']*)"|'([^"']*)')/gi)].map(([, double, single]) => (double ?? single ?? '').trim())

const distinct = (places: string[]) => [...new Set(places)].filter(Boolean).slice(0, MOST_PICTURES)

/** What a teacher has pushed: a frame of the school's, with one delivery of questions or news of a quiz. */
export type DesktopQuizPush = Fields
