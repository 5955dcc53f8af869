import { assign } from '../../../desktop/shared/assign'
import { partsWord } from '../../../page-kit/name-width'
import { courseGridLayout } from '../../shared/course-grid'
import type { ListId, Row } from '../../shared/module-rows'
import { inCopy, type Shape } from './card-copy'
import { largestThatFits, overflows, setHeight, unit } from './measure'
import { showRow, viewOf } from './row-view'
import { isCustom, shown } from './shown'

// Where the pages of a list end follows from how high its rows are. That is measured once for each shape of its card, and
// what came of it is kept: pages that turn come back, and the cards around them with them.

/** What a card lists. */
export interface Content {
  /** The rows for a list that is shown page by page. */
  rows: readonly Row[]
  /** The rows for a list that is shown all at once. */
  whole: readonly Row[]
  mode: 'auto' | 'single'
  /** All that was measured so far, by the shape of the card. */
  known: Map<string, unknown>
}

/** The inside of a card. */
export interface Room extends Shape {
  height: number
}

export type Page = readonly { row: Row; height: number }[]

/** What a list takes with nothing cut off. */
export interface Natural {
  /** The height of the whole card. */
  height: number
  /** What the card takes beside its rows. */
  frame: number
  gap: number
  rows: readonly number[]
  /** The heights of the rows when each group shows one line of names. */
  least: readonly number[]
}

const NOTICES_A_PAGE = 3
const TEXTS: readonly ListId[] = ['homework', 'notices', 'questions', 'teacherMessage', 'quote']
const NAMES: readonly ListId[] = ['leaves', 'missingHomework', 'schoolRanking']

export const isEmpty = ({ rows }: Content) => Boolean(rows[0]?.isNothing)
export const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0)
const heightOf = (row: Element) => row.getBoundingClientRect().height

function remember<Found>(
  { known }: Content,
  what: string,
  { width, growth = 1, across = 1, form }: Shape,
  height: number,
  find: () => Found,
) {
  const key = [what, width, growth, across, form, height].join()
  if (!known.has(key)) known.set(key, find())
  return known.get(key) as Found
}

const copiesOf = (id: ListId, rows: readonly Row[]) =>
  rows.map((row) => {
    const copy = viewOf(row, id).cloneNode(true) as HTMLElement
    copy.style.height = ''
    return copy
  })

/** The height of rows that stand in columns. */
export function stacked(heights: readonly number[], gap: number, across = 1): number {
  const lines: number[] = []
  for (let first = 0; first < heights.length; first += across) lines.push(Math.max(...heights.slice(first, first + across)))
  return sum(lines) + gap * Math.max(0, lines.length - 1)
}

export const natural = (id: ListId, content: Content, shape: Shape): Natural =>
  remember(content, 'natural', shape, 0, () =>
    inCopy(id, shape, copiesOf(id, content.rows), (body, card) => {
      const views = [...body.children]
      const rows = views.map(heightOf)
      const gap = Number.parseFloat(getComputedStyle(body).rowGap) || 0
      const frame = heightOf(card) - heightOf(body)
      const least = id === 'leaves' && !isEmpty(content) ? views.map(attendanceMinimum) : rows
      const together = togetherOnPages(id, content, rows).map((some) => stacked(some, gap, shape.across))
      return { height: frame + Math.max(...together), frame, gap, rows, least }
    }),
  )

/** The heights of rows that may have to stand in a card at once. */
function togetherOnPages(id: ListId, { rows, mode }: Content, heights: readonly number[]): (readonly number[])[] {
  if (mode === 'single') return [heights]
  if (id === 'notices') return [[...heights].sort((one, other) => other - one).slice(0, NOTICES_A_PAGE)]
  if (id !== 'missingHomework') return [heights]
  return [...new Set(rows.map(({ date }) => date))].map((day) => heights.filter((_, index) => rows[index]?.date === day))
}

/** The least height at which a group shows one line of names. */
function attendanceMinimum(group: Element): number {
  const names = group.querySelector('.names') as HTMLElement
  const title = group.querySelector('.side-title') as HTMLElement
  return Math.max(title.scrollHeight, ...[...names.children].map(heightOf)) + 2
}

export const divide = (id: ListId, content: Content, room: Room): readonly Page[] =>
  remember(content, 'pages', room, room.height, () => {
    const { rows: heights, gap } = natural(id, content, room)
    const all = content.rows.map((row, index) => ({ row, height: heights[index] ?? 0 }))
    if (isEmpty(content)) return [all]
    if (id === 'leaves') return attendancePages(content, room, all)

    const pieces = all.flatMap((piece) => (piece.height <= room.height + 1 ? [piece] : split(id, piece.row, room)))
    const pages: Page[] = []
    let page: Page = []
    for (const piece of pieces) {
      const longer = [...page, piece]
      const isFull = heightOfPage(longer, gap, room) > room.height + 1 || (id === 'notices' && longer.length > NOTICES_A_PAGE)
      if (page.length && (isFull || piece.row.date !== page[0]?.row.date)) {
        pages.push(page)
        page = [piece]
      } else page = longer
    }
    pages.push(page)
    const even = id === 'courses' ? evenly(pieces, pages.length) : []
    return even.length && even.every((some) => heightOfPage(some, gap, room) <= room.height + 1) ? even : pages
  })

export const heightOfPage = (page: Page, gap: number, { across }: Shape) =>
  stacked(
    page.map(({ height }) => height),
    gap,
    across,
  )

export function evenly<Piece>(pieces: readonly Piece[], count: number): Piece[][] {
  const size = Math.ceil(pieces.length / count)
  return Array.from({ length: Math.ceil(pieces.length / size) }, (_, page) => pieces.slice(page * size, (page + 1) * size))
}

/** Cuts a row that is higher than its card into pieces that are not. */
function split(id: ListId, row: Row, room: Room): Page {
  return inCopy(id, room, [], (body) => {
    const heightIn = (part: Row) => {
      body.replaceChildren(showRow(part, id))
      return heightOf(body.firstElementChild as Element)
    }
    const fits = (part: Row) => heightIn(part) <= room.height + 1
    const byName = id === 'missingHomework'
    const first = [...row.content][0] ?? ''
    const folds = !byName && (row.title || row.note || row.source) && !fits({ ...row, content: first })
    const { title, note, source, ...rest } = row
    const whole = folds ? { ...rest, content: [title, row.content, note, source].filter(Boolean).join('\n') } : row

    const units = byName ? [...(row.names ?? [])] : [...whole.content]
    const part = (count: number, isFirst: boolean): Row => {
      const some = units.slice(0, count)
      const isText = ['homework', 'notices', 'questions'].includes(id)
      const content = some.join(byName ? '、' : '') + (isText && count < units.length ? '……' : '')
      return { ...whole, content, note: isFirst ? whole.note : isText ? '续' : undefined, ...(byName && { names: some }) }
    }
    const parts: Row[] = []
    do {
      const isFirst = parts.length === 0
      const most = fits(part(units.length, isFirst)) ? units.length : largestThatFits(units.length, (many) => fits(part(many, isFirst)))
      const count = byName ? most : endOfPart(units, most)
      parts.push(part(count, isFirst))
      units.splice(0, Math.max(1, count))
    } while (units.length)
    return parts.map((some) => ({ row: some, height: heightIn(some) }))
  })
}

/** Ends a part of a text after a clause or a name, or else after a word, unless that would leave half of its room free. */
function endOfPart(characters: readonly string[], most: number): number {
  if (most >= characters.length) return most
  const places = Array.from({ length: Math.floor(most / 2) }, (_, before) => most - before)
  const clause = places.find((place) => /[，。；：！？、\s]/.test(characters[place - 1] ?? ''))
  return clause ?? places.find((place) => !partsWord(characters, place)) ?? most
}

/** Who is on leave and who is absent are always both in view, each turning its own pages. */
function attendancePages(content: Content, room: Room, all: Page): readonly Page[] {
  const { rows: wanted, least, gap } = natural('leaves', content, room)
  const free = room.height - gap * (all.length - 1)
  if (sum(wanted) <= free + 1) return [all]

  const more = wanted.map((height, index) => Math.max(0, height - (least[index] ?? 0)))
  const rest = Math.max(0, free - sum(least))
  const heights = least.map((height, index) =>
    sum(least) > free ? free / all.length : height + (rest * (more[index] ?? 0)) / (sum(more) || 1),
  )
  const chunks = inCopy('leaves', room, copiesOf('leaves', content.rows), ({ children }) =>
    content.rows.map((row, index) => chunkNames(row, children[index] as HTMLElement, heights[index] ?? 0)),
  )
  return Array.from({ length: Math.max(...chunks.map(({ length }) => length)) }, (_, page) =>
    chunks.map((parts, index) => ({ row: parts[page % parts.length] as Row, height: heights[index] ?? 0 })),
  )
}

/** One row for each page that a group's names take at a height. */
function chunkNames(row: Row, group: HTMLElement, height: number): Row[] {
  const { students = [] } = row
  if (students.length < 2) return [row]
  const names = group.querySelector('.names') as HTMLElement
  const all = [...names.children]
  setHeight(group, height)
  const chunks: Row[] = []
  let first = 0
  while (first < all.length) {
    const count = largestThatFits(all.length - first, (many) => {
      names.replaceChildren(...all.slice(first, first + many))
      const last = names.lastElementChild?.getBoundingClientRect()
      return last !== undefined && last.bottom <= names.getBoundingClientRect().bottom + 1
    })
    const some = students.slice(first, first + count)
    chunks.push({ ...row, students: some, content: some.map(({ name }) => name).join('、') })
    first += count
  }
  return chunks
}

/**
 * How a whole list is shown at once. `size` is that of its type: in pixels where lessons stand in cells, otherwise as a
 * part of the usual size.
 */
export interface Whole {
  columns: number
  size: number
  isGrid: boolean
}

/** Smaller lessons cannot be read from the class's seats: they rather take several pages. */
const LEAST_LESSON = 16

/** How the whole list stands in a card at once, in columns and smaller type where that helps. Undefined if even that is not enough. */
export const arrangeWhole = (id: ListId, content: Content, room: Room): Whole | undefined =>
  remember(content, 'whole', room, room.height, () => {
    const fit = (how: typeof fitCells) =>
      inCopy(id, room, [], (body) => {
        assign(body.style, { flex: 'none', height: `${room.height}px` })
        return how(id, body, copiesOf(id, content.whole))
      })
    return (id === 'courses' && fit(fitCells)) || fit(fitColumns)
  })

function fitColumns(id: ListId, body: HTMLElement, rows: readonly HTMLElement[]): Whole | undefined {
  const [narrowest, most] = TEXTS.includes(id) ? [260, 2] : NAMES.includes(id) ? [188, 6] : [142, 6]
  const view = assign(document.createElement('div'), { className: 'whole' })
  view.append(...rows)
  body.append(view)
  for (const size of id === 'courses' ? [1, 0.9, 0.8] : [1, 0.9, 0.8, 0.7, 0.6]) {
    const widest = Math.max(1, Math.min(most, rows.length, Math.floor(body.clientWidth / (narrowest * size))))
    for (let columns = 1; columns <= widest; columns++) {
      view.style.cssText = `zoom: ${size}; --columns: ${columns}`
      if (!overflows(body) && rows.every(({ scrollWidth, clientWidth }) => scrollWidth <= clientWidth + 1))
        return { columns, size, isGrid: false }
    }
  }
  return undefined
}

function fitCells(id: ListId, body: HTMLElement, cells: readonly HTMLElement[]): Whole | undefined {
  const { columns, fontSize } = courseGridLayout(body.clientWidth, body.clientHeight, cells.length)
  const { fontScalePercent, customLayout } = shown.settings
  const own = isCustom() ? (customLayout.items[id]?.fontScalePercent ?? 100) : 100
  body.dataset.grid = ''
  body.append(...cells)
  for (let size = Math.round((fontSize * fontScalePercent * own) / 10_000); size >= LEAST_LESSON * unit(); size--) {
    body.style.cssText += `; --columns: ${columns}; --cell: ${size}px`
    if (!cells.some(overflows)) return { columns, size, isGrid: true }
  }
  return undefined
}
