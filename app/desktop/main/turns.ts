/** How long one turn may take, in milliseconds: too short for the screen to miss a frame. */
const TURN_MS = 8

/** Collects what takes long to make one by one; between pieces everything else has its turn, also before the first. */
export async function inTurns<Item>(items: Iterable<Item>): Promise<Item[]> {
  const collected: Item[] = []
  await new Promise(setImmediate)
  let since = performance.now()
  for (const item of items) {
    collected.push(item)
    if (performance.now() - since < TURN_MS) continue
    await new Promise(setImmediate)
    since = performance.now()
  }
  return collected
}
