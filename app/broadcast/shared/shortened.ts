/** Far more than a class reads in one message. */
const MOST_CHARACTERS = 10_000

/** The same record with its long texts cut: one of a million characters would keep screen and disk busy for seconds. */
export function shortened<Value>(value: Value): Value {
  return cut(value) as Value
}

function cut(value: unknown): unknown {
  if (typeof value === 'string') {
    // Half of an emoji at the end would be drawn as a question mark.
    return value.length > MOST_CHARACTERS ? `${value.slice(0, MOST_CHARACTERS).replace(/[\ud800-\udbff]$/, '')}……` : value
  }
  if (Array.isArray(value)) return value.map(cut)
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([name, field]) => [name, cut(field)]))
}
