import type { WebContents } from 'electron'
import type { Clock } from '../../desktop/main/clock'

/** How long a page may say nothing of its film. It says every few seconds that the film goes on, but may load for a while. */
const PATIENCE_MS = 30_000

/** Films that pages play by themselves: a page that was left, or hangs, holds up nobody. */
export function createPageFilms(clock: Pick<Clock, 'after'>) {
  const playing = new Set<{ contents: WebContents; id: string; noteAlive(): void }>()
  return {
    noteAlive(contents: WebContents, id: string): void {
      for (const film of playing) if (film.contents === contents && film.id === id) film.noteAlive()
    },
    /** Resolves once a film is interrupted, or its page has fallen silent. */
    untilOver: (contents: WebContents, id: string, signal: AbortSignal): Promise<void> =>
      new Promise((resolve) => {
        let cancel = () => {}
        const film = {
          contents,
          id,
          noteAlive() {
            cancel()
            cancel = clock.after(PATIENCE_MS, end)
          },
        }
        function end() {
          cancel()
          playing.delete(film)
          resolve()
        }
        playing.add(film)
        film.noteAlive()
        signal.addEventListener('abort', end, { once: true })
        if (signal.aborted) end()
      }),
  }
}
