import { assign } from '../../../desktop/shared/assign'
import { pageMode } from '../../../display-settings/shared/desktop-settings'
import { element } from '../../../page-kit/element'
import type { ListId, Row } from '../../shared/module-rows'
import { bodyOf, cardOf, reshape, type Shape, setStyle } from './card-copy'
import { arrangeWhole, type Content, divide, heightOfPage, isEmpty, type Natural, natural, type Page, type Room, sum } from './card-pages'
import { setText } from './measure'
import { dayOf, forgetViews, viewOf } from './row-view'
import { isCustom, shown } from './shown'
import { steadyTime } from './steady-time'

// What a card cannot show at once it shows page by page.

export interface CardList extends Content {
  /** Rises with each new content. */
  revision: number
  signature: string
  /** A number that only grows. Its remainder, divided by the number of pages, says which page is shown. */
  index: number
  /** Whether the next page that is drawn gets its whole time. */
  fresh: boolean
  nextAt: number
  duration: number
  /** When the last page gave way to the first one. */
  cycleFinishedAt: number
  /** Absent before the card was drawn. */
  pages?: readonly Page[]
  /** Absent while the card is not seen. */
  room?: Room
  /** The element with the whole list, where that is shown at once. */
  view?: HTMLElement
}

const NOTHING: Natural = { height: 0, frame: 0, gap: 0, rows: [], least: [] }
/** Cards whose pages are marked with `2/3` alone, without the words that pages turn by themselves. */
const SHORT_MARKERS: readonly ListId[] = ['courses', 'leaves', 'missingHomework']

export type CardLists = ReturnType<typeof createCardLists>

export function createCardLists() {
  const lists = new Map<ListId, CardList>()
  let revisions = 0

  /** False when these are the same rows as before: they leave the page, and its time, as it is. */
  function fillList(id: ListId, items: readonly Row[]): boolean {
    const empty = shown.layout.emptyMessages[id] ?? ''
    const signature = JSON.stringify([items, empty])
    if (lists.get(id)?.signature === signature) return false
    const all = items.length ? items : [{ content: empty, isNothing: true }]
    const showDate = id === 'missingHomework' && all.some(({ date }) => date !== all[0]?.date)
    revisions += 1
    lists.set(id, {
      revision: revisions,
      signature,
      rows: all.map((row) => withoutLongTitle(id, row)),
      whole: showDate ? all.map((row) => ({ ...row, showDate })) : all,
      mode: pageMode(shown.settings, id),
      known: new Map(),
      index: 0,
      fresh: true,
      nextAt: 0,
      duration: 0,
      cycleFinishedAt: 0,
    })
    if (id === 'homework') setText(element('homeworkCount'), items.length ? `${items.length}项` : '')
    return true
  }

  /** What a card shows in a room: the page whose turn it is, or all at once. */
  function findPage(id: ListId, list: CardList, room: Room) {
    const whole = list.mode === 'single' && !isEmpty(list) ? arrangeWhole(id, list, room) : undefined
    const pages = whole ? [list.whole.map((row) => ({ row, height: 0 }))] : divide(id, list, room)
    const index = turnTo(list, pages)
    return { whole, pages, index, page: pages[index % pages.length] ?? [] }
  }

  /** Draws into each card what has room there, after all of it was measured. A card without a room is not seen. */
  function fill(rooms: ReadonlyMap<ListId, Room | undefined>): void {
    const contents = [...rooms].map(([id, room]) => {
      const list = lists.get(id)
      return { id, list, room, found: list && room && findPage(id, list, room) }
    })
    for (const { id, list, room, found } of contents) {
      if (list) list.room = room
      if (list && room && found) draw(id, list, room, found)
      else {
        put(bodyOf(id), [])
        mark(id, '')
      }
    }
  }

  function draw(id: ListId, list: CardList, room: Room, { whole, pages, index, page }: ReturnType<typeof findPage>): void {
    const body = bodyOf(id)
    const views = page.map(({ row }) => viewOf(row, id))
    reshape(cardOf(id), body, room)
    const isGrid = whole?.isGrid === true
    body.toggleAttribute('data-grid', isGrid)
    if (whole && !isGrid) list.view ??= assign(document.createElement('div'), { className: 'whole' })
    const place = whole && !isGrid && list.view ? list.view : body
    if (whole) {
      setStyle(place, '--columns', whole.columns)
      if (isGrid) setStyle(place, '--cell', `${whole.size}px`)
      else setStyle(place, 'zoom', whole.size)
    }
    put(place, views)
    if (place !== body) put(body, [place])
    if (id === 'leaves') for (const [row, view] of views.entries()) setStyle(view, 'height', whole ? 'auto' : `${page[row]?.height}px`)

    const [first] = page
    if (id === 'missingHomework') setText(element('missingHomeworkDate'), first?.row.showDate ? '' : dayOf(first?.row.date))
    const number = `${(index % pages.length) + 1}/${pages.length}`
    const text = SHORT_MARKERS.includes(id) ? number : `${number}页 · 自动换页`
    const hasNoRoom = list.mode === 'single' && !whole && !isEmpty(list)
    mark(id, pages.length < 2 ? '' : text, hasNoRoom ? '当前卡片空间不足，已自动换页' : '')
    startTimer(list, dwell(id, page), pages.length)
    assign(list, { pages, index })
  }

  /** Begins a page's time on the screen. Drawn anew, the same page keeps the time that it has left. */
  function startTimer(list: CardList, duration: number, count: number): void {
    const isNew = list.fresh || duration !== list.duration || (count > 1 && list.pages?.length === 1)
    if (isNew) list.nextAt = steadyTime() + duration
    assign(list, { duration, fresh: false })
  }

  /** How long a page stays: as long as a class needs to read it. */
  function dwell(id: ListId, page: Page): number {
    const { noticePageMode, noticePageSeconds, missingHomeworkPageMode, missingHomeworkPageSeconds } = shown.settings
    if (id === 'notices') return noticePageMode === 'custom' ? noticePageSeconds * 1000 : 180_000
    if (id === 'missingHomework') return missingHomeworkPageMode === 'custom' ? missingHomeworkPageSeconds * 1000 : 180_000
    if (id === 'leaves') return 30_000
    const characters = sum(page.map(({ row }) => [...row.content].length))
    return id === 'homework' ? Math.min(90_000, Math.max(45_000, 450 * characters)) : Math.min(90_000, Math.max(30_000, 200 * characters))
  }

  /** Turns the pages whose time is over. True when that moves the cards: the notices' card is as high as the page in it. */
  function turnPages(now: number): boolean {
    let movesCards = false
    for (const [id, list] of lists) {
      const count = list.pages?.length ?? 0
      if (count < 2 || now < list.nextAt || !list.room) continue
      list.index += 1
      if (list.index % count === 0) list.cycleFinishedAt = now
      list.nextAt = now + list.duration
      if (id === 'notices' && !isCustom()) movesCards = true
      else fill(new Map([[id, list.room]]))
    }
    return movesCards
  }

  return {
    lists,
    /** A text that changes whenever a card of a region has something else to show. */
    revision: (region: HTMLElement) => [...lists].map(([id, { revision }]) => (region.contains(bodyOf(id)) ? revision : '')).join(),
    fillList,
    fill,
    turnPages,
    natural(id: ListId, shape: Shape): Natural {
      const list = lists.get(id)
      return list ? natural(id, list, shape) : NOTHING
    },
    /** How high the page is that a card would show in a room. */
    pageHeight(id: ListId, room: Room): number {
      const list = lists.get(id)
      if (!list) return 0
      const { whole, page } = findPage(id, list, room)
      return whole ? room.height : heightOfPage(page, natural(id, list, room).gap, room)
    },
    /** Forgets what was measured, since the type has changed or formulas can be drawn now. */
    forget(ids: Iterable<ListId> = lists.keys()): void {
      forgetViews()
      for (const id of ids) {
        const list = lists.get(id)
        if (!list) continue
        const mode = pageMode(shown.settings, id)
        if (mode !== list.mode) assign(list, { mode, pages: undefined, index: 0, fresh: true })
        revisions += 1
        assign(list, { revision: revisions, known: new Map() })
      }
    },
    /** A card that comes back begins at its first page. */
    restart(id: ListId): void {
      const list = lists.get(id)
      if (list) assign(list, { index: 0, fresh: true, cycleFinishedAt: 0 })
    },
  }
}

function mark(id: ListId, text: string, title = ''): void {
  const marker = document.getElementById(`${id}Page`)
  if (!marker) return
  if (marker.textContent !== text) {
    marker.textContent = text
    cardOf(id).toggleAttribute('data-paged', text !== '')
  }
  if (marker.title !== title) marker.title = title
}

/** Puts the views in their place, unless they stand there already: the browser would lay them out again. */
function put(place: HTMLElement, views: readonly HTMLElement[]): void {
  const isThere = views.length === place.childElementCount && views.every((view, index) => view === place.children[index])
  if (!isThere) place.replaceChildren(...views)
}

/** The number of the page that shows what the card shows now, or else the lesson that a class looks for. */
function turnTo({ pages: before, index, rows }: CardList, pages: readonly Page[]): number {
  // Groups of names turn their pages side by side.
  if (pages.length < 2 || pages === before || rows[0]?.group) return index
  const seen = before ? (before[index % before.length] ?? []).map(({ row }) => row) : rows
  const now = seen.find(({ state }) => state === 'active' || state === 'next')
  if (before?.length === 1 && !now) return 0
  const anchor = now ?? (before && seen[0])
  const found = anchor ? pages.findIndex((page) => page.some(({ row }) => isSamePlace(row, anchor))) : -1
  return found < 0 ? index : found
}

function isSamePlace(row: Row, anchor: Row): boolean {
  if (!anchor.names) return row.title === anchor.title && row.content === anchor.content
  return row.title === anchor.title && row.date === anchor.date && !!row.names?.includes(anchor.names[0] ?? '')
}

function withoutLongTitle(id: ListId, row: Row): Row {
  const { title = '', content } = row
  if (title.length <= 16 || id === 'notices' || id === 'missingHomework') return row
  return { ...row, title: '通知', content: `${title}\n${content}` }
}
