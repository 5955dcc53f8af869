/** Far more than a class reads in one message. */
const MOST_CHARACTERS = 10_000

/** The same record with its long texts cut: one of a million characters would keep screen and disk busy for seconds. */
export function shortened<Value>(value: Value, most = MOST_CHARACTERS): Value {
  return cut(value, most) as Value
}

function cut(value: unknown, most: number): unknown {
  if (typeof value === 'string') {
    // Half of an emoji at the end would be drawn as a question mark.
    return value.length > most ? `${value.slice(0, most).replace(/[\ud800-\udbff]$/, '')}……` : value
  }
  if (Array.isArray(value)) return value.map((one) => cut(one, most))
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([name, field]) => [name, cut(field, most)]))
}
