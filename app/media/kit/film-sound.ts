import { listen, tell } from '../../page-kit/channels'

/** How often a film says that it goes on. */
const SIGN_OF_LIFE_MS = 5000

let asked = 0

/** Has a page's film or recording pause for what goes before it, such as a message that is read aloud, and go on afterwards. */
export function shareSound(film?: Element): void {
  if (!(film instanceof HTMLMediaElement)) return
  let id = ''
  let isHeldBack = false
  let saidAt = 0

  listen('sound-state', ({ id: told, state }) => {
    if (!id || told !== id) return
    if (state === 'waiting') {
      isHeldBack = true
      film.pause()
    } else if (state === 'playing' && isHeldBack) {
      isHeldBack = false
      film.play().catch((error) => console.warn('[film] does not go on:', error))
    } else if (state === 'ended' || state === 'failed') {
      id = ''
      isHeldBack = false
    }
  })
  film.addEventListener('play', () => {
    // The film starts by itself when its turn comes.
    if (isHeldBack) return film.pause()
    if (id) return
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
      if (!id || (over === 'pause' && (isHeldBack || !film.paused))) return
      tell('sound-stop', id)
      id = ''
      isHeldBack = false
    })
  }
}
