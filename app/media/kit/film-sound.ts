import { html } from 'lit-html'
import { listen, tell } from '../../page-kit/channels'
import type { SoundState } from '../../speech/shared/channels'

/** Marks a film that waits, for film-sound.css. */
const HELD_BACK = 'data-held-back'
/** A hint that stands right after a film and is seen while the film waits, since somebody may press play again and again. */
export const heldBackHint = html`<span class="held-back" role="status">其他声音结束后播放</span>`

/** How often a film says that it goes on. */
const SIGN_OF_LIFE_MS = 5000

/** The films that are heard or wait, by the ids of their requests. A state of an earlier request is out of date, and finds no film here. */
const line = new Map<string, { hear(state: SoundState['state']): void; leave(): void }>()
let asked = 0

listen('sound-state', ({ id, state }) => line.get(id)?.hear(state))
window.addEventListener('pagehide', () => {
  for (const { leave } of line.values()) leave()
})

/**
 * Has a page's film or recording pause for what is more important, such as a message that is read aloud, and go on afterwards.
 * `film.pause()` also takes back a film that still waits: call it before the film leaves the page. Returns a function that says
 * whether the film waits.
 */
export function shareSound(film?: Element): () => boolean {
  if (!(film instanceof HTMLMediaElement)) return () => false
  const holdBack = film.pause.bind(film)
  /** The id of the request under which the film is heard, or waits; empty when there is none. */
  let id = ''
  const isHeldBack = () => film.hasAttribute(HELD_BACK)
  const setHeldBack = (is: boolean) => film.toggleAttribute(HELD_BACK, is)
  let saidAt = 0

  function join(): void {
    id = `film-${performance.timeOrigin}-${++asked}`
    line.set(id, { hear, leave })
    tell('sound-ask', { id, turn: 'aside' })
  }

  function leave(): void {
    if (line.delete(id)) tell('sound-stop', id)
    id = ''
    setHeldBack(false)
  }

  const hear = (state: SoundState['state']) => {
    if (state === 'waiting') {
      setHeldBack(true)
      holdBack()
    } else if (state !== 'playing') leave()
    else if (isHeldBack()) {
      setHeldBack(false)
      film.play().catch((error) => console.warn('[film] does not go on:', error))
    }
  }

  // Where a film stands still already, the browser sends no `pause` event, so the request ends here.
  film.pause = () => {
    leave()
    holdBack()
  }
  film.addEventListener('play', () => {
    if (film.paused || (id && !isHeldBack())) return
    // Whoever presses play on a film that waits wants it before other films.
    leave()
    join()
  })
  film.addEventListener('timeupdate', () => {
    if (film.paused || performance.now() - saidAt < SIGN_OF_LIFE_MS) return
    saidAt = performance.now()
    // A film that was stuck for long has lost its place, and asks for a new one.
    if (id) tell('sound-goes-on', id)
    else join()
  })
  for (const over of ['pause', 'ended', 'error', 'emptied']) {
    film.addEventListener(over, () => {
      // The `pause` event comes late: the film may be playing again by then.
      if (over !== 'pause' || (!isHeldBack() && film.paused)) leave()
    })
  }
  return isHeldBack
}
