import { list, text } from '../../desktop/shared/read'

/** The categories of phrases; the first one holds all phrases. */
export const CATEGORIES = {
  all: '全部',
  help: '求助',
  discipline: '纪律',
  safety: '安全',
  custom: '自定义',
} as const
export type Category = keyof typeof CATEGORIES

export const MOST_CUSTOM_PHRASES = 20
export const LONGEST_PHRASE = 40

export interface Phrase {
  /** Only those that the client brings along have one. */
  key: string
  text: string
  category: Category
}

/** What the client brings along, by its key. A class may word it anew, but not delete it. */
export const DEFAULT_PHRASES: readonly Phrase[] = (
  [
    ['help-needed', '老师，我们需要帮助。', 'help'],
    ['check-camera', '老师，请查看班级监控。', 'safety'],
    ['student-absent', '有学生缺席，请老师关注。', 'safety'],
    ['discipline-needed', '老师，班级纪律需要您来处理。', 'discipline'],
    ['student-conflict', '老师，有同学发生冲突。', 'discipline'],
    ['clean-done', '老师，教室卫生已经处理完毕。', 'help'],
    ['where-are-you', '老师，您现在在哪里？', 'help'],
    ['emergency', '老师，现在有紧急情况。', 'safety'],
    ['leave-request', '老师，有同学需要请假。', 'help'],
    ['no-teacher', '老师，现在没有老师在教室。', 'safety'],
    ['sick-student', '老师，有同学身体不舒服。', 'safety'],
    ['hurt-student', '老师，有同学摔倒或受伤了。', 'safety'],
    ['device-problem', '老师，教室设备出现问题。', 'help'],
    ['talking-student', '老师，有同学一直说话影响上课。', 'discipline'],
    ['left-seat', '老师，有同学离开座位未回来。', 'discipline'],
    ['stranger-nearby', '老师，有外来人在教室附近。', 'safety'],
    ['classroom-problem', '老师，请帮我们处理课堂问题。', 'help'],
    ['chasing', '老师，有同学在教室追逐打闹。', 'discipline'],
  ] as const
).map(([key, text, category]) => ({ key, text, category }))

export const DEFAULT_PHRASE_TEXTS: readonly string[] = DEFAULT_PHRASES.map((phrase) => phrase.text)

/** Two phrases that differ only in their blanks are the same one. */
export const normalizePhrase = (value: unknown): string => [...text(value).replace(/\s+/g, ' ')].slice(0, LONGEST_PHRASE).join('')

/** Phrases as they are kept: each once, and no more than there is room for. */
export const normalizePhrases = (phrases: unknown): string[] =>
  [...new Set(list(phrases).map(normalizePhrase))].filter(Boolean).slice(0, MOST_CUSTOM_PHRASES)

/** A phrase in short: without punctuation, and no longer than a card is wide. */
export function buildPhraseLabel(phrase: string): string {
  const reduced = [...phrase.replace(/[，。！？、,.!?\s]/g, '')]
  if (!reduced.length) return phrase
  return reduced.length <= 14 ? reduced.join('') : `${reduced.slice(0, 12).join('')}...`
}
