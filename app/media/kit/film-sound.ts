import { listen, tell } from '../../page-kit/channels'

/** How often a film says that it goes on. */
const SIGN_OF_LIFE_MS = 5000

let asked = 0

/**
 * Has a page's film or recording pause for what goes before it, such as a message that is read aloud, and go on afterwards.
 * `film.pause()` also takes back one that still waits: call it before the film leaves the page. Returns whether it waits.
 */
export function shareSound(film?: Element): () => boolean {
  if (!(film instanceof HTMLMediaElement)) return () => false
  const holdBack = film.pause.bind(film)
  /** Of the last request: what is still said of earlier ones is out of date. */
  let id = ''
  let isHeldBack = false
  let saidAt = 0

  function leaveLine(): void {
    if (id) tell('sound-stop', id)
    id = ''
    isHeldBack = false
  }

  // The browser tells nobody of a pause where the film stands still already.
  film.pause = () => {
    leaveLine()
    holdBack()
  }
  listen('sound-state', ({ id: told, state }) => {
    if (!id || told !== id) return
    if (state === 'waiting') {
      isHeldBack = true
      holdBack()
    } else if (state === 'playing' && isHeldBack) {
      isHeldBack = false
      film.play().catch((error) => console.warn('[film] does not go on:', error))
    } else if (state === 'ended' || state === 'failed') {
      id = ''
      isHeldBack = false
    }
  })
  film.addEventListener('play', () => {
    if (film.paused || (id && !isHeldBack)) return
    // Whoever presses play on one that waits wants it before other films.
    leaveLine()
    id = `film-${performance.timeOrigin}-${++asked}`
    tell('sound-ask', { id, turn: 'aside' })
  })
  film.addEventListener('timeupdate', () => {
    if (!id || performance.now() - saidAt < SIGN_OF_LIFE_MS) return
    saidAt = performance.now()
    tell('sound-goes-on', id)
  })
  for (const over of ['pause', 'ended', 'error', 'emptied']) {
    film.addEventListener(over, () => {
      // The word of a pause comes late: the film may have been let go on by then.
      if (over !== 'pause' || (!isHeldBack && film.paused)) leaveLine()
    })
  }
  return () => isHeldBack
}
