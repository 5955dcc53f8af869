export const median = (values: number[]) => quantile(values, 0.5)

/** What the given part of all values stays below. */
export function quantile(values: number[], part: number) {
  const sorted = [...values].sort((a, b) => a - b)
  return sorted[Math.floor(sorted.length * part)] ?? Number.NaN
}
