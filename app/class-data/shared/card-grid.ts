/** How cards are laid out. All sizes here are in pixels of the smallest window. */
export interface CardGrid {
  /** Sections beside each other. */
  across: number
  /** Cards beside each other in each section. */
  columns: number
  cardHeight: number
}

/** Below this a finger does not find its card any more: the list scrolls instead. */
const LEAST = { width: 60, height: 44 }
const MOST_HEIGHT = 86
const HEADING = 30

/** Divides a box into sections of cards so that their names are as large as can be. `sections` says how many cards each has. */
export function fitCards(
  { width, height }: { width: number; height: number },
  sections: readonly number[],
  { gap = 6, headings = true } = {},
): CardGrid {
  let best: CardGrid & { type: number } = { across: 1, columns: 1, cardHeight: LEAST.height, type: 0 }
  for (let across = 1; across <= Math.max(1, Math.min(sections.length, Math.floor(width / 160))); across++) {
    const sectionWidth = (width - gap * (across - 1) * 2) / across
    const most = Math.max(1, Math.floor((sectionWidth + gap) / (LEAST.width + gap)))
    for (let columns = 1; columns <= most; columns++) {
      const cardWidth = (sectionWidth - gap * (columns - 1)) / columns
      let [lines, cards] = [0, 0]
      for (let first = 0; first < sections.length; first += across) {
        lines += 1
        cards += Math.max(1, ...sections.slice(first, first + across).map((count) => Math.ceil(count / columns)))
      }
      const free = height - (headings ? lines * HEADING : 0) - (cards - 1) * gap
      const cardHeight = Math.min(MOST_HEIGHT, Math.floor(free / cards))
      const type = Math.min(cardWidth / 3.4, cardHeight / 2.1)
      // Where the type is equally large, the narrower cards are better: a few pupils should not become wide bars.
      if (type > best.type || (type === best.type && across === best.across))
        best = { across, columns, cardHeight: Math.max(LEAST.height, cardHeight), type }
    }
  }
  const { across, columns, cardHeight } = best.type ? best : { ...best, columns: Math.max(1, Math.floor(width / 100)) }
  return { across, columns, cardHeight }
}
