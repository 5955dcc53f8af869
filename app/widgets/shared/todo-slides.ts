import type { ClassTodoItem } from './class-todo'

/** How many characters the class reads at once. */
const PAGE_LENGTH = 85
/** As much as a page has room for, where a text has many short lines. */
const ROWS = 7
const ROW_LENGTH = 18
const ROWS_OF_GREETING = 2
/** A page is not cut shorter than this for the sake of a good place. */
const LEAST_LENGTH = 52

export interface TodoSlide {
  item: ClassTodoItem
  teacher: string
  text: string
  page: number
  pages: number
}

/** Every page of every to-do, in their order. */
export function todoSlides(items: readonly ClassTodoItem[]): TodoSlide[] {
  return items.flatMap((item) => {
    const { teacher, text } = signed(item)
    return paginateContent(text).map((page, index, { length }) => ({ item, teacher, text: page, page: index + 1, pages: length }))
  })
}

/** Finds out who has sent a to-do. If the school does not say so, the text may begin with the name, on a line of its own. */
function signed({ teacher, content }: ClassTodoItem): { teacher: string; text: string } {
  if (teacher) return { teacher, text: content }
  const [line = '', ...rest] = content.split('\n')
  const name = line.trim()
  if (!name || name.length > 4 || !rest.length || /[，。！？,.!;；]|\?/.test(name)) return { teacher: '教师', text: content }
  return { teacher: name, text: rest.join('\n').trim() }
}

export function paginateContent(content: string): string[] {
  const pages: string[] = []
  let rest = content || '暂无详细说明'
  do {
    const page = firstPage(rest)
    pages.push(page)
    rest = rest.slice(page.length).replace(/^\n/, '')
  } while (rest)
  return pages
}

/** How many of a text's characters a page has room for. Short lines take whole rows, too. */
function roomFor(text: string): number {
  let rows = 0
  let length = 0
  for (const line of text.split('\n')) {
    const above = rows
    rows += Math.ceil(line.length / ROW_LENGTH) || 1
    // A long paragraph begins right below a greeting, which would stand on a page of its own otherwise.
    if (rows > ROWS) return above > ROWS_OF_GREETING ? length - 1 : length + PAGE_LENGTH - above * ROW_LENGTH
    length += line.length + 1
  }
  return text.length
}

/** The first page of a text, cut where a line, a sentence or a name ends, if that is far enough. */
function firstPage(text: string): string {
  const most = Math.min(PAGE_LENGTH, roomFor(text))
  const page = text.slice(0, most)
  if (page === text || text[most] === '\n') return page
  const last = (marks: string) => Math.max(...[...marks].map((mark) => page.lastIndexOf(mark)))
  const end = [last('\n'), last('，。！？；'), last('、 ')].find((place) => place >= (most * LEAST_LENGTH) / PAGE_LENGTH)
  // Half of an emoji would be drawn as a question mark.
  return end === undefined ? page.replace(/[\ud800-\udbff]$/, '') : page.slice(0, end + 1)
}

/** How long a page is shown before the next one comes. */
export const readingTime = (text: string): number => Math.min(15_000, Math.max(8000, text.length * 120))
