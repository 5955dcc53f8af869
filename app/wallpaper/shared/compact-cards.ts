// How the small cards share their corner of the wallpaper. Plain functions of plain data.

/**
 * What shows when not all have room: the pinned ones stay, the others take turns. `first` is the one of these whose turn it
 * is, and `next` the one that follows when they have been read.
 */
export function chooseCards<Id>(cards: readonly Id[], pins: readonly Id[], capacity: number, first: number) {
  if (cards.length <= capacity) return { chosen: [...cards], rotating: [] as Id[], next: first }
  const pinned = pins.filter((id) => cards.includes(id)).slice(0, capacity - 1)
  const others = cards.filter((id) => !pinned.includes(id))
  const slots = Math.max(1, capacity - pinned.length)
  const start = Math.floor((first % others.length) / slots) * slots
  const rotating = others.slice(start, start + slots)
  return { chosen: [...pinned, ...rotating], rotating, next: (start + rotating.length) % others.length }
}

export type CardPlace = { row: number; column: number; span: number }

/**
 * The tallest cards come first, and in each row the tallest stands at the right. Where a row has fewer cards than columns,
 * its tallest become wider, so that no hole is left.
 */
export function placeCards(wants: readonly number[], columns: number): CardPlace[] {
  const want = (card: number) => wants[card] ?? 0
  const tallest = wants.map((_, card) => card).sort((one, other) => want(other) - want(one) || one - other)
  const places: CardPlace[] = []
  for (let first = 0; first < tallest.length; first += columns) {
    const row = tallest.slice(first, first + columns).sort((one, other) => want(one) - want(other) || one - other)
    const spans = new Map(row.map((card) => [card, 1]))
    const share = (card: number) => want(card) / (spans.get(card) ?? 1)
    for (let free = columns - row.length; free > 0; free--) {
      const widened = row.reduce((one, other) => (share(other) >= share(one) ? other : one))
      spans.set(widened, (spans.get(widened) ?? 1) + 1)
    }
    let column = 1
    for (const card of row) {
      const span = spans.get(card) ?? 1
      places[card] = { row: first / columns + 1, column, span }
      column += span
    }
  }
  return places
}

/** Gives each row its least height, and the rest of the room by how much it wants, but none more than that. */
export function shareHeight(desired: readonly number[], room: number, least: number): number[] {
  const floor = Math.min(least, room / Math.max(1, desired.length))
  const heights = desired.map((height) => Math.min(floor, height))
  for (let turn = 0; turn < desired.length; turn++) {
    const free = room - sum(heights)
    const open = desired.map((height, row) => (height > (heights[row] ?? 0) ? height : 0))
    if (free <= 0 || !sum(open)) break
    desired.forEach((height, row) => {
      heights[row] = Math.min(height, (heights[row] ?? 0) + (free * (open[row] ?? 0)) / sum(open))
    })
  }
  return heights
}

const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0)
