import { courseGridLayout } from '../../../class-data/shared/courses'
import { pageMode } from '../../../class-data/shared/desktop-settings'
import { element } from '../../../page-kit/element'
import type { ListId, Row } from '../../shared/module-rows'
import { largestThatFits, overflows, setHeight, setText } from './measure'
import { dayOf, showRow } from './row-view'
import { isCustom, shown } from './shown'
import { steadyTime } from './steady-time'

// What a card cannot show at once it shows page by page. Where the pages end is found by drawing and measuring, which
// costs most of what this page does: it is done again only when a list, its room or its type has changed.

export interface CardList {
  /** Another number for each new content. */
  revision: number
  items: readonly Row[]
  empty: string
  signature: string
  /** Only grows; the page shown is the rest of its division by the number of pages. */
  index: number
  /** The next page drawn stays its whole time. */
  fresh: boolean
  nextAt: number
  duration: number
  /** When the last page gave way to the first one. */
  cycleFinishedAt: number
  /** None before the card was drawn. */
  pages?: Row[][]
  mode?: 'auto' | 'single'
  /** The room and type that `pages` were made for. */
  key: string
  /** What stands in the card. */
  drawn?: unknown
  natural?: { key: string } & Natural
  whole?: { key: string; view?: HTMLElement }
  groupHeights?: number[]
}

/** What a list would take with nothing cut off. */
export interface Natural {
  height: number
  rows: readonly number[]
  /** With one line of names in each group. */
  least: number
}

const NOTICES_A_PAGE = 3
const TEXTS: readonly ListId[] = ['homework', 'notices', 'questions', 'teacherMessage', 'quote']
const NAMES: readonly ListId[] = ['leaves', 'missingHomework', 'schoolRanking']
/** What goes on stands there until its page comes: the last page number alone says enough. */
const SHORT_MARKERS: readonly ListId[] = ['courses', 'leaves', 'missingHomework']

export const bodyOf = (id: ListId) => element(`${id}Body`)
export const cardOf = (id: ListId) => bodyOf(id).parentElement as HTMLElement
const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0)
const heightOf = (row: Element) => row.getBoundingClientRect().height
const rowGap = (body: HTMLElement) => Number.parseFloat(getComputedStyle(body).rowGap) || 0
/** How many rows stand beside each other in a wide card. */
const acrossOf = (body: HTMLElement) => Number(body.dataset.across ?? 1)

/** The height of rows in as many columns as their card has. */
function stacked(body: HTMLElement, heights: readonly number[]): number {
  const [across, lines] = [acrossOf(body), [] as number[]]
  for (let first = 0; first < heights.length; first += across) lines.push(Math.max(...heights.slice(first, first + across)))
  return sum(lines) + rowGap(body) * Math.max(0, lines.length - 1)
}

export type CardLists = ReturnType<typeof createCardLists>

export function createCardLists() {
  const lists = new Map<ListId, CardList>()
  let revisions = 0
  /** A row is drawn once, however often it is measured and shown. */
  let views = new WeakMap<Row, HTMLElement>()

  function viewOf(row: Row, id: ListId): HTMLElement {
    const view = views.get(row) ?? showRow(row, id)
    views.set(row, view)
    return view
  }

  /** Puts rows into a card to measure or to show them; `drawn` tells one content from another. */
  function put(id: ListId, rows: readonly Row[], drawn: unknown): HTMLElement[] {
    const list = lists.get(id)
    const elements = rows.map((row) => viewOf(row, id))
    if (list?.drawn !== drawn || drawn === undefined) bodyOf(id).replaceChildren(...elements)
    if (list) list.drawn = drawn
    return elements
  }

  function putEmpty(id: ListId, list: CardList): void {
    if (list.drawn === list.empty) return
    const line = Object.assign(document.createElement('p'), { className: 'nothing', textContent: list.empty })
    bodyOf(id).replaceChildren(line)
    list.drawn = list.empty
  }

  /** False when these are the same rows as before: they leave the page, and its time, as it is. */
  function fillList(id: ListId, items: readonly Row[]): boolean {
    const empty = shown.layout.emptyMessages[id] ?? ''
    const signature = JSON.stringify([items, empty])
    if (lists.get(id)?.signature === signature) return false
    const start = { index: 0, fresh: true, nextAt: 0, duration: 0, cycleFinishedAt: 0, key: '' }
    revisions += 1
    lists.set(id, { revision: revisions, items, empty, signature, ...start })
    if (id === 'homework') setText(element('homeworkCount'), items.length ? `${items.length}项` : '')
    return true
  }

  const within = (region: HTMLElement) => [...lists.keys()].filter((id) => region.contains(bodyOf(id)))

  /** How much larger than usual a card is written. */
  const growth = new Map<ListId, number>()
  function grow(id: ListId, factor: number): void {
    if ((growth.get(id) ?? 1) === factor) return
    growth.set(id, factor)
    cardOf(id).style.setProperty('--growth', `${factor}`)
  }

  function fontScale(id: ListId): number {
    const { fontScalePercent, customLayout } = shown.settings
    const own = isCustom() ? (customLayout.items[id]?.fontScalePercent ?? 100) : 100
    return (fontScalePercent * own * (growth.get(id) ?? 1)) / 10_000
  }

  const roomOf = (id: ListId) => `${bodyOf(id).clientWidth}:${bodyOf(id).clientHeight}:${fontScale(id)}`

  function mark(id: ListId, text: string, title = ''): void {
    const marker = document.getElementById(`${id}Page`)
    if (!marker) return
    if (marker.textContent !== text) {
      marker.textContent = text
      cardOf(id).toggleAttribute('data-paged', text !== '')
    }
    if (marker.title !== title) marker.title = title
  }

  /** Draws the page whose turn it is, after finding the pages anew where that is needed. */
  function renderPage(id: ListId) {
    const list = lists.get(id)
    if (!list) return
    const body = bodyOf(id)
    if (!body.clientHeight) {
      if (list.drawn !== undefined) body.replaceChildren()
      list.drawn = undefined
      return mark(id, '')
    }

    const mode = pageMode(shown.settings, id)
    if (mode !== list.mode) Object.assign(list, { mode, key: '', index: 0, fresh: true })
    const wantsWhole = mode === 'single' && list.items.length > 0
    if (wantsWhole && (id === 'courses' ? showCourseGrid(list) : showWhole(id, list))) {
      Object.assign(list, { pages: [list.items], index: 0, key: '', fresh: true })
      const [first] = list.items
      if (id === 'missingHomework')
        setText(element('missingHomeworkDate'), list.items.every(({ date }) => date === first?.date) ? dayOf(first?.date) : '')
      return mark(id, '')
    }
    delete body.dataset.grid
    const title = wantsWhole ? '当前卡片空间不足，已自动换页' : ''
    if (id === 'leaves' && list.items.length) return showAttendance(list, title)

    if (list.key !== roomOf(id)) findPages(id, list)
    const pages = list.pages ?? []
    const page = pages[list.index % pages.length]
    if (!page) {
      putEmpty(id, list)
      if (id === 'missingHomework') setText(element('missingHomeworkDate'), '')
      return mark(id, '')
    }
    const rows = put(id, page, page)
    if (id === 'missingHomework') setText(element('missingHomeworkDate'), dayOf(page[0]?.date))
    if (id === 'notices' && !isCustom()) closeRanks(rows)
    const count = pages.length
    const number = `${(list.index % count) + 1}/${count}`
    mark(id, count < 2 ? '' : SHORT_MARKERS.includes(id) ? number : `${number}页 · 自动换页`, title)
    startTimer(list, dwell(id, page))
  }

  function startTimer(list: CardList, duration: number): void {
    if (list.fresh || duration !== list.duration) {
      list.fresh = false
      list.nextAt = steadyTime() + duration
    }
    list.duration = duration
  }

  /** The notices' card is as high as the page in it. */
  function closeRanks(rows: readonly HTMLElement[]): void {
    const [card, last] = [cardOf('notices'), rows[rows.length - 1]]
    if (!last) return
    const needed = Math.ceil(last.getBoundingClientRect().bottom - bodyOf('notices').getBoundingClientRect().top + chrome('notices'))
    const height = Math.min(card.offsetHeight, needed)
    setHeight(card, height)
    setHeight(element('primaryColumn'), height)
  }

  function findPages(id: ListId, list: CardList): void {
    const before = list.pages ?? []
    const seen = list.key ? (before[list.index % before.length] ?? []) : list.items
    const isNow = ({ state }: Row) => state === 'active' || state === 'next'
    // A class that looks for its lesson finds it.
    const anchor = seen.find(isNow) ?? (list.key ? seen[0] : undefined)
    const body = bodyOf(id)
    const room = body.clientHeight + 1

    const whole = list.items.map((row) => withoutLongTitle(id, row))
    // Mostly they were measured just before, for the card's height.
    const isMeasured = list.natural?.key === naturalKey(id) && whole.every((row, index) => row === list.items[index])
    const heights = isMeasured ? (list.natural?.rows ?? []) : put(id, whole, undefined).map(heightOf)
    const pieces = whole.flatMap((row, index) => {
      const height = heights[index] ?? 0
      if (height <= room) return [{ row, height }]
      const parts = split(id, row)
      return parts.map((part) => ({ row: part, height: heightOf(put(id, [part], undefined)[0] as HTMLElement) }))
    })

    const pages: Row[][] = []
    let page: Row[] = []
    let heightsSoFar: number[] = []
    for (const { row, height } of pieces) {
      const isFull = stacked(body, [...heightsSoFar, height]) > room || (id === 'notices' && page.length === NOTICES_A_PAGE)
      if (page.length && (isFull || row.date !== page[0]?.date)) {
        pages.push(page)
        page = []
        heightsSoFar = []
      }
      heightsSoFar.push(height)
      page.push(row)
    }
    if (page.length) pages.push(page)
    list.pages = id === 'courses' && pages.length > 1 ? evenly(list.items, pages.length) : pages
    list.key = roomOf(id)

    if (before.length === 1 && pages.length > 1 && !seen.some(isNow)) Object.assign(list, { index: 0, fresh: true })
    else if (anchor && pages.length > 1) {
      const found = (list.pages ?? []).findIndex((rows) => rows.some((row) => isSamePlace(row, anchor)))
      if (found >= 0) list.index = found
    }
  }

  /** Cuts a row that is higher than its card into pieces that are not. */
  function split(id: ListId, row: Row): Row[] {
    const fits = (part: Row) => {
      const [view] = put(id, [part], undefined)
      return view !== undefined && heightOf(view) <= bodyOf(id).clientHeight + 1
    }
    const byName = id === 'missingHomework'
    const first = [...row.content][0] ?? ''
    const folds = !byName && (row.title || row.note || row.source) && !fits({ ...row, content: first })
    const { title, note, source, ...rest } = row
    const whole = folds ? { ...rest, content: [title, row.content, note, source].filter(Boolean).join('\n') } : row

    const units = byName ? [...(row.names ?? [])] : [...whole.content]
    const part = (count: number, isFirst: boolean): Row => {
      const some = units.slice(0, count)
      const goesOn = ['homework', 'notices', 'questions'].includes(id) ? '续' : undefined
      return { ...whole, content: some.join(byName ? '、' : ''), note: isFirst ? whole.note : goesOn, ...(byName && { names: some }) }
    }
    const parts: Row[] = []
    do {
      const isFirst = parts.length === 0
      const count = fits(part(units.length, isFirst)) ? units.length : largestThatFits(units.length, (most) => fits(part(most, isFirst)))
      parts.push(part(count, isFirst))
      units.splice(0, Math.max(1, count))
    } while (units.length)
    return parts
  }

  /** All of it at once, in columns and smaller type where that helps. False when even that is not enough. */
  function showWhole(id: ListId, list: CardList): boolean {
    const body = bodyOf(id)
    const key = `${roomOf(id)}:${shown.settings.layoutMode}`
    if (list.whole?.key !== key) list.whole = { key, view: layOut(id, list) }
    const { view } = list.whole
    if (view && list.drawn !== view) {
      view.replaceChildren(...datedRows(id, list).map((row) => viewOf(row, id)))
      body.replaceChildren(view)
      list.drawn = view
    }
    return view !== undefined
  }

  function layOut(id: ListId, list: CardList): HTMLElement | undefined {
    const body = bodyOf(id)
    const [narrowest, most] = TEXTS.includes(id) ? [260, 2] : NAMES.includes(id) ? [188, 6] : [142, 6]
    const view = Object.assign(document.createElement('div'), { className: 'whole' })
    const rows = datedRows(id, list).map((row) => viewOf(row, id))
    view.append(...rows)
    body.replaceChildren(view)
    list.drawn = undefined
    for (const scale of [1, 0.9, 0.8, 0.7, 0.6]) {
      const columns = Math.max(1, Math.min(most, rows.length, Math.floor(body.clientWidth / (narrowest * scale))))
      for (let count = 1; count <= columns; count++) {
        view.style.cssText = `zoom: ${scale}; --columns: ${count}`
        if (!overflows(body) && rows.every(({ scrollWidth, clientWidth }) => scrollWidth <= clientWidth + 1)) return view
      }
    }
    return undefined
  }

  const dated = new WeakMap<CardList, Row[]>()
  function datedRows(id: ListId, list: CardList): readonly Row[] {
    if (id !== 'missingHomework' || list.items.every(({ date }) => date === list.items[0]?.date)) return list.items
    const rows = dated.get(list) ?? list.items.map((row) => ({ ...row, showDate: true }))
    dated.set(list, rows)
    return rows
  }

  function showCourseGrid(list: CardList): boolean {
    const body = bodyOf('courses')
    const key = roomOf('courses')
    if (list.whole?.key === key && list.drawn === key) return true
    if (list.whole?.key === key && !list.whole.view) return false

    const { columns, fontSize } = courseGridLayout(body.clientWidth, body.clientHeight, list.items.length)
    const cells = put('courses', list.items, undefined)
    body.dataset.grid = ''
    body.style.setProperty('--columns', `${columns}`)
    let size = Math.max(1, Math.round(fontSize * fontScale('courses')))
    const draw = () => body.style.setProperty('--cell', `${size}px`)
    draw()
    while (size > 8 && cells.some(overflows)) {
      size -= 1
      draw()
    }
    const fits = !cells.some(overflows)
    list.whole = { key, view: fits ? body : undefined }
    list.drawn = fits ? key : undefined
    return fits
  }

  /** Who is on leave and who is absent are always both in view, each turning its own pages. */
  function showAttendance(list: CardList, title: string): void {
    const body = bodyOf('leaves')
    if (list.key !== roomOf('leaves')) {
      const groups = put('leaves', list.items, undefined)
      const gap = rowGap(body)
      for (const group of groups) group.style.height = ''
      const wanted = groups.map(heightOf)
      const room = body.clientHeight - gap * (groups.length - 1)
      if (sum(wanted) <= room + 1) {
        list.pages = [[...list.items]]
        list.groupHeights = wanted
      } else {
        const least = groups.map(attendanceMinimum)
        const more = wanted.map((height, index) => Math.max(0, height - (least[index] ?? 0)))
        const rest = Math.max(0, room - sum(least))
        const heights = least.map((height, index) =>
          sum(least) > room ? room / groups.length : height + (rest * (more[index] ?? 0)) / (sum(more) || 1),
        )
        const chunks = list.items.map((item, index) => chunkNames(item, groups[index] as HTMLElement, heights[index] ?? 0))
        const count = Math.max(...chunks.map(({ length }) => length))
        list.pages = Array.from({ length: count }, (_, page) => chunks.map((parts) => parts[page % parts.length] as Row))
        list.groupHeights = heights
      }
      list.key = roomOf('leaves')
    }
    const pages = list.pages ?? []
    const page = pages[list.index % pages.length] ?? []
    const rows = put('leaves', page, page)
    rows.forEach((row, index) => {
      setHeight(row, list.groupHeights?.[index] ?? 0)
    })
    const count = pages.length
    mark('leaves', count > 1 ? `${(list.index % count) + 1}/${count}` : '', title)
    startTimer(list, 30_000)
  }

  /** One row for each page that a group's names take at a height. */
  function chunkNames(item: Row, group: HTMLElement, height: number): Row[] {
    const { students = [] } = item
    if (students.length < 2) return [item]
    const names = group.querySelector('.names') as HTMLElement
    const all = [...names.children]
    setHeight(group, height)
    const chunks: (typeof students)[] = []
    let first = 0
    while (first < all.length) {
      const count = largestThatFits(all.length - first, (many) => {
        names.replaceChildren(...all.slice(first, first + many))
        const last = names.lastElementChild?.getBoundingClientRect()
        return last !== undefined && last.bottom <= names.getBoundingClientRect().bottom + 1
      })
      chunks.push(students.slice(first, first + count))
      first += count
    }
    names.replaceChildren(...all)
    return chunks.map((some) => ({ ...item, students: some, content: some.map(({ name }) => name).join('、') }))
  }

  /** How long a page stays: as long as a class needs to read it. */
  function dwell(id: ListId, page: readonly Row[]): number {
    const { noticePageMode, noticePageSeconds, missingHomeworkPageMode, missingHomeworkPageSeconds } = shown.settings
    if (id === 'notices') return noticePageMode === 'custom' ? noticePageSeconds * 1000 : 180_000
    if (id === 'missingHomework') return missingHomeworkPageMode === 'custom' ? missingHomeworkPageSeconds * 1000 : 180_000
    const characters = sum(page.map(({ content }) => [...content].length))
    return id === 'homework' ? Math.min(90_000, Math.max(45_000, 450 * characters)) : Math.min(90_000, Math.max(30_000, 200 * characters))
  }

  /** Turns the pages whose time is over. A notice's page also changes how high its card is: `layOutAgain`. */
  function turnPages(now: number, layOutAgain: () => void): void {
    for (const [id, list] of lists) {
      const count = list.pages?.length ?? 0
      if (count < 2 || now < list.nextAt || !bodyOf(id).clientHeight) continue
      list.index += 1
      if (id === 'notices' && !isCustom()) layOutAgain()
      else renderPage(id)
      if (list.index % count === 0) list.cycleFinishedAt = now
      list.nextAt = now + list.duration
    }
  }

  function naturalKey(id: ListId): string {
    const body = bodyOf(id)
    return [body.clientWidth, fontScale(id), pageMode(shown.settings, id), acrossOf(body), body.dataset.form].join(':')
  }

  /** How high a card's content is with nothing cut off. */
  function natural(id: ListId): Natural {
    const list = lists.get(id)
    if (!list) return { height: 0, rows: [], least: 0 }
    const key = naturalKey(id)
    if (list.natural?.key !== key) list.natural = { key, ...measure(id, list, pageMode(shown.settings, id)) }
    return list.natural
  }

  function measure(id: ListId, list: CardList, mode: 'auto' | 'single'): Natural {
    const body = bodyOf(id)
    if (!list.items.length) {
      putEmpty(id, list)
      const height = heightOf(body.firstElementChild as HTMLElement)
      return { height, rows: [height], least: height }
    }
    delete body.dataset.grid
    const views = put(id, list.items, undefined)
    for (const view of views) view.style.height = ''
    const rows = views.map(heightOf)
    const least = id === 'leaves' ? stacked(body, views.map(attendanceMinimum)) : 0
    if (id === 'notices' && mode === 'auto')
      return { rows, least, height: stacked(body, [...rows].sort((one, other) => other - one).slice(0, NOTICES_A_PAGE)) }
    if (id === 'missingHomework' && mode === 'auto') {
      const dates = [...new Set(list.items.map(({ date }) => date))]
      const height = Math.max(
        ...dates.map((date) =>
          stacked(
            body,
            rows.filter((_, index) => list.items[index]?.date === date),
          ),
        ),
      )
      return { rows, least, height }
    }
    return { rows, least, height: stacked(body, rows) }
  }

  const frames = new Map<ListId, { key: string; height: number }>()
  /** What a card takes beside its content. */
  function chrome(id: ListId): number {
    const [card, body] = [cardOf(id), bodyOf(id)]
    const key = `${card.clientWidth}:${fontScale(id)}:${document.getElementById(`${id}State`)?.textContent}`
    const known = frames.get(id)
    if (known?.key === key) return known.height
    const numbers = (style: CSSStyleDeclaration, ...names: ('marginTop' | 'marginBottom' | 'paddingTop' | 'paddingBottom')[]) =>
      sum(names.map((name) => Number.parseFloat(style[name]) || 0))
    const isBeside = (part: Element) => id === 'teacherMessage' && part.matches('h2')
    const parts = [...card.children].filter((part) => part !== body && !isBeside(part) && (part as HTMLElement).offsetHeight)
    const own = getComputedStyle(card)
    const border = card.offsetHeight - card.clientHeight
    const height =
      numbers(own, 'paddingTop', 'paddingBottom') +
      border +
      sum(parts.map((part) => heightOf(part) + numbers(getComputedStyle(part), 'marginTop', 'marginBottom')))
    frames.set(id, { key, height })
    return height
  }

  /** The least height at which a group shows one line of names. */
  function attendanceMinimum(group: HTMLElement): number {
    const names = group.querySelector('.names') as HTMLElement
    const title = group.querySelector('.side-title') as HTMLElement
    const frame = group.offsetHeight - group.clientHeight
    const { paddingTop, paddingBottom } = getComputedStyle(group)
    const line = Math.max(0, ...[...names.children].map(heightOf))
    return Math.max(title.scrollHeight, line) + Number.parseFloat(paddingTop) + Number.parseFloat(paddingBottom) + frame + 2
  }

  return {
    lists,
    /** What the cards of a region list now; another text whenever one of them has changed. */
    revision: (region: HTMLElement) =>
      within(region)
        .map((id) => lists.get(id)?.revision)
        .join(),
    within,
    grow,
    fillList,
    renderPage,
    turnPages,
    natural,
    chrome,
    /** Pages are found anew: type has changed, or formulas can be drawn now. */
    forget(ids: Iterable<ListId> = lists.keys()): void {
      views = new WeakMap()
      for (const id of ids) {
        const list = lists.get(id)
        revisions += 1
        if (list) Object.assign(list, { revision: revisions, key: '', natural: undefined, whole: undefined, drawn: undefined })
      }
    },
    /** A card that comes back begins at its first page. */
    restart(id: ListId): void {
      const list = lists.get(id)
      if (list) Object.assign(list, { index: 0, fresh: true, cycleFinishedAt: 0 })
    },
  }
}

function withoutLongTitle(id: ListId, row: Row): Row {
  const { title = '', content } = row
  if (title.length <= 16 || id === 'notices' || id === 'missingHomework') return row
  return { ...row, title: '通知', content: `${title}\n${content}` }
}

function isSamePlace(row: Row, anchor: Row): boolean {
  if (!anchor.names) return row.title === anchor.title && row.content === anchor.content
  return row.title === anchor.title && row.date === anchor.date && !!row.names?.includes(anchor.names[0] ?? '')
}

function evenly(rows: readonly Row[], count: number): Row[][] {
  const size = Math.ceil(rows.length / count)
  return Array.from({ length: Math.ceil(rows.length / size) }, (_, page) => rows.slice(page * size, (page + 1) * size))
}
