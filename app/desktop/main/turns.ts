/** Less than a dropped frame. */
const TURN_MS = 8

/** Works through a long list in pieces; between them everything else has its turn. */
export async function inTurns<Item, Result>(items: readonly Item[], work: (item: Item) => Result): Promise<Result[]> {
  const results: Result[] = []
  let since = performance.now()
  for (const item of items) {
    if (performance.now() - since > TURN_MS) {
      await new Promise(setImmediate)
      since = performance.now()
    }
    results.push(work(item))
  }
  return results
}
