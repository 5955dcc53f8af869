type Size = { width: number; height: number }

const partOfFullHd = ({ width, height }: Size) => Math.min(width / 1920, height / 1080)

/** How much larger everything is drawn on a large screen without scaling of its own, which is looked at from the same distance. */
export const screenScale = (screen: Size) => Math.max(1, partOfFullHd(screen))

/** Messages keep their share of a small screen too, as long as they can be read on it from the last row. */
export const messageScale = (screen: Size) => Math.max(0.7, partOfFullHd(screen))
