import { fields, list, text } from '../../desktop/shared/read'

/** A quote or a tip that the class has written for itself. */
export type CustomLine = { text: string; source: string; tags: string[] }

/** One entry a line: its text, then perhaps where it is from and its tags: `学而不厌 | 论语 | 学习,坚持`. */
export function parseLines(written: string): CustomLine[] {
  return written
    .split(/\r?\n/)
    .map((line) => split(line, '|'))
    .filter(([line]) => line)
    .map(([line = '', source, tags]) => ({
      text: line,
      source: source || '自定义导入',
      tags: tags ? split(tags, ',').filter(Boolean) : ['自定义'],
    }))
}

/** Writes entries, or mere texts, in that form. */
export function serializeLines(lines: readonly unknown[]): string {
  return lines
    .map((line) => {
      if (typeof line === 'string') return line
      const { text: own, source, tags } = fields(line)
      return [text(own), text(source), list(tags).map(text).join(',')].filter(Boolean).join(' | ')
    })
    .join('\n')
}

const split = (written: string, mark: string) => written.split(mark).map((part) => part.trim())
