import type { Frame } from 'playwright-core'

/** When a new text within an element was painted, by the clock that the processes share. */
export const changePaintedAt = (page: Frame, id: string, text: string) =>
  page.evaluate(
    ([place, wanted]) =>
      new Promise<number>((resolve) => {
        const watch = new MutationObserver(() => {
          if (!document.getElementById(place)?.textContent?.includes(wanted)) return
          watch.disconnect()
          requestAnimationFrame(() => setTimeout(() => resolve(performance.timeOrigin + performance.now())))
        })
        watch.observe(document.body, { subtree: true, childList: true, characterData: true })
      }),
    [id, text] as const,
  )

/** How long the page takes to paint one changed text. */
export const frameMs = (page: Frame, id: string) =>
  page.evaluate(
    (place) =>
      new Promise<number>((resolve) => {
        const from = performance.now()
        document.getElementById(place)?.append('。')
        requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - from)))
      }),
    id,
  )
