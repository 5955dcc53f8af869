/** The level at `part` of the way through `sorted`, `0.5` for the middle one. Two neighbours are not averaged. */
export const quantileOf = (sorted: readonly number[], part: number): number => sorted[Math.floor((sorted.length - 1) * part)] ?? Number.NaN

export const ascending = (levels: readonly number[]): number[] => [...levels].sort((one, other) => one - other)

/** How far apart the levels lie, without the few that stand out. */
export const spreadOf = (sorted: readonly number[]): number => quantileOf(sorted, 0.9) - quantileOf(sorted, 0.1)

/** Halves go up, for negative levels too. */
export const roundTo = (value: number, decimals = 0): number => Math.floor(value * 10 ** decimals + 0.5) / 10 ** decimals
