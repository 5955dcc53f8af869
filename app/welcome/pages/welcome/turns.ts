/**
 * Shows things that take turns when there are more of them than `places`. They begin anew when others come, and go on when
 * the same ones are given again. Undefined: nobody knows yet what there is.
 */
export function createTurns<Item>(
  { ms, places }: { ms: number; places: number },
  draw: (items: readonly Item[] | undefined, turn: number) => void,
): (items: readonly Item[] | undefined) => void {
  let timer: ReturnType<typeof setInterval> | undefined
  let shown: string | undefined | null = null
  return (items) => {
    const next = JSON.stringify(items)
    if (next === shown) return
    shown = next
    clearInterval(timer)
    let turn = 0
    if (items && items.length > places) timer = setInterval(() => draw(items, ++turn), ms)
    draw(items, turn)
  }
}
