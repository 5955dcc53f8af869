import type { SideModuleId } from '../../../display-settings/shared/desktop-modules'
import { type CardPlace, chooseCards, placeCards, shareHeight } from '../../shared/compact-cards'
import type { ListId } from '../../shared/module-rows'
import type { Shape } from './card-copy'
import type { CardLists } from './card-lists'
import { type Room, sum } from './card-pages'
import { shown } from './shown'

// How the cards beside the desktop icons stand: the teacher's words, below them notices or homework, the small cards, and
// a question. This is worked out from how high their contents are; no card is touched here.

export type Compact = SideModuleId | 'ranking' | 'schoolRanking' | 'missingHomework'

/** The room that the columns have, in pixels. */
export interface Space {
  width: number
  height: number
  gap: number
  unit: number
}

/** Which cards have their turn among those that share a place. */
export interface Turns {
  primary: ListId
  ranking: ListId
  /** Which small card has its turn, as long as the small cards are those that `identity` names. */
  compact: { first: number; identity: string }
}

/** How much larger than usual the column is written. */
export type TypeSize = { type: number; notices: number }

export interface Card {
  id: ListId
  height: number
  /** The room for which the card's pages are made. */
  room: Room
}

export interface SmallCards {
  columns: number
  cards: readonly { id: Compact; place: CardPlace; shape: Shape }[]
  rows: readonly number[]
  isWhole: boolean
  turns: { identity: string; first: number; next: number; rotating: readonly Compact[] }
}

export interface Column {
  size: TypeSize
  /** The cards that take the column's whole width. */
  cards: Card[]
  small?: SmallCards
  height: number
  /** Everything in it has room. */
  isWhole: boolean
}

/** The room of a small card, in pixels of a screen 1920 wide. */
export const COMPACT = { width: 203, height: 180 }

/** The part of the height that a card gets at most. */
const HEIGHT_LIMITS: Partial<Record<ListId, number>> = {
  questions: 0.6,
  homework: 0.5,
  notices: 0.5,
  teacherMessage: 0.24,
  courses: 0.65,
  ranking: 0.65,
  schoolRanking: 0.65,
  leaves: 0.45,
  missingHomework: 0.45,
}
export const heightLimit = (id: ListId, { height }: Pick<Space, 'height'>) => height * (HEIGHT_LIMITS[id] ?? 0.4)

export function hasSmallCards(): boolean {
  const { visible, side } = shown.layout
  return side.length > 0 || visible.ranking || visible.schoolRanking || visible.missingHomework
}

/** The columns for which the small cards have room, and how wide a card is that spans some of them. */
export function smallColumns({ width, gap, unit }: Space) {
  const columns = Math.max(1, Math.floor((width + gap + 0.5) / (COMPACT.width * unit + gap)))
  return { columns, widthOf: (span: number) => (span * (width + gap)) / columns - gap }
}

export function arrangeColumn(lists: CardLists, space: Space, turns: Turns, size: TypeSize): Column {
  const { visible, content } = shown.layout
  const { width, height, gap, unit } = space
  const hasQuestion = Boolean(shown.snapshot?.data.questions)
  const column: Column = { size, cards: [], height: -gap, isWhole: true }
  const free = () => height - column.height - gap
  const shapeOf = (id: ListId): Shape => ({ width, growth: id === 'notices' ? size.notices : size.type })
  const natural = (id: ListId) => lists.natural(id, shapeOf(id))

  function add(id: ListId, most: number): void {
    const { height: wanted, frame } = natural(id)
    const given = Math.max(0, Math.min(wanted, most))
    const room = { ...shapeOf(id), height: Math.round(given - frame) }
    // The notices' card is as high as the page in it.
    const card = id === 'notices' ? Math.min(given, Math.ceil(frame + lists.pageHeight(id, room))) : given
    column.cards.push({ id, height: card, room })
    column.height += gap + card
    if (wanted > most + 0.5) column.isWhole = false
  }

  /** What is kept free for the question under the other cards: all that it needs, up to half of the room. */
  function questionReserve(room: number): number {
    if (!visible.questions) return 0
    const wanted = natural('questions').height
    if (!hasQuestion) return Math.max(100 * unit, wanted) + gap
    return Math.max(150 * unit, 0.28 * room, Math.min(0.5 * room, wanted)) + gap
  }

  function primaryLimit(id: ListId): number {
    const room = free()
    const { height: wanted, frame, rows } = natural(id)
    const reserve = questionReserve(room) + (hasSmallCards() || visible.questions ? (COMPACT.height + 38) * unit : 0)
    const limit = Math.min(heightLimit(id, space), id === 'notices' ? room : 0.38 * room)
    // The first entry is whole, unless it would push all others out: then it takes several pages.
    const least = content[id] ? frame + (rows[0] ?? 0) + 1 : wanted
    return Math.max(Math.min(least, Math.max(room - reserve, 0.38 * room)), Math.min(limit, room - reserve))
  }

  if (visible.teacherMessage) add('teacherMessage', heightLimit('teacherMessage', space))
  const givesWay = hasQuestion && visible.questions && free() < 520 * unit
  if (visible[turns.primary] && !givesWay) add(turns.primary, primaryLimit(turns.primary))
  if (hasSmallCards()) {
    const small = arrangeSmallCards(lists, space, free() - questionReserve(free()), turns, size)
    column.small = small
    column.height += sum(small.rows) + gap * small.rows.length
    column.isWhole &&= small.isWhole
  }
  if (visible.questions) add('questions', Math.min(free(), heightLimit('questions', space)))
  return column
}

function arrangeSmallCards(lists: CardLists, space: Space, height: number, turns: Turns, size: TypeSize): SmallCards {
  const { gap, unit } = space
  const { columns, widthOf } = smallColumns(space)
  const { ids, ...rest } = chooseSmallCards(space, Math.max(0, height), turns)
  const room = Math.max(0, height - gap * (Math.ceil(ids.length / columns) - 1))
  const shapeOf = (span: number, across = 1): Shape => ({ width: widthOf(span), growth: size.type, across })
  const wanted = ({ id, shape }: { id: Compact; shape: Shape }) => lists.natural(id, shape).height
  const places = placeCards(
    ids.map((id) => wanted({ id, shape: shapeOf(1) })),
    columns,
  )
  const rowHeights = (heights: readonly number[]) => {
    const highest: number[] = []
    places.forEach(({ row }, index) => {
      highest[row - 1] = Math.max(highest[row - 1] ?? 0, heights[index] ?? 0)
    })
    return highest
  }
  const arrange = (inColumns: boolean) => {
    const cards = ids.map((id, index) => {
      const place = places[index] as CardPlace
      return { id, place, shape: shapeOf(place.span, inColumns ? Math.min(place.span, lists.lists.get(id)?.rows.length ?? 1) : 1) }
    })
    const rows = rowHeights(cards.map(wanted))
    return { columns, cards, rows, isWhole: sum(rows) <= room, ...rest }
  }
  // Wide cards first keep their rows below each other; side by side they need less height.
  const below = arrange(false)
  if (below.isWhole) return below
  const beside = arrange(true)
  if (beside.isWhole) return beside
  const limited = rowHeights(beside.cards.map((card) => Math.min(wanted(card), heightLimit(card.id, space))))
  return { ...beside, rows: shareHeight(limited, room, 110 * unit) }
}

function chooseSmallCards(space: Space, height: number, { ranking, compact }: Turns) {
  const { visible, side } = shown.layout
  const { gap, unit } = space
  const selected = [...[ranking as Compact, 'missingHomework' as const].filter((id) => visible[id]), ...side]
  const capacity = smallColumns(space).columns * Math.max(1, Math.floor((height + gap) / (COMPACT.height * unit + gap)))
  const { classId, date } = shown.snapshot ?? {}
  // How many cards have room is left out: it changes with each page of the notices, and some cards would never have their turn.
  const identity = JSON.stringify([classId, date, selected.map((id) => (id === ranking ? 'ranking' : id))])
  const first = identity === compact.identity ? compact.first : 0
  const { chosen: ids, ...turns } = chooseCards<Compact>(selected, [ranking as Compact, 'duty', 'missingHomework'], capacity, first)
  return { ids, turns: { identity, first, ...turns } }
}
