import { html, nothing, render, type TemplateResult } from 'lit-html'
import { ref } from 'lit-html/directives/ref.js'
import { heldBackHint, shareSound } from '../../../media/kit/film-sound'
import { tell } from '../../../page-kit/channels'
import { keepMessage } from './keep-message'

/** A film that has not moved for so long has lost its line. A slow one stops again and again. */
const STUCK_MS = 60_000

/**
 * Plays a film as large as there is room, and keeps its message on the screen meanwhile. Old PCs cannot decode what new phones film:
 * `unseen` then says so for as long as the message stands, while the sound may go on.
 */
export function showFilm(place: HTMLElement, address: string, unseen: TemplateResult): void {
  const begin = (film?: Element) => {
    if (film instanceof HTMLVideoElement) keepMessage(goesOn(film, shareSound(film)))
  }
  const look = ({ target }: Event) => {
    const { error, videoWidth } = target as HTMLVideoElement
    draw(error ? 'broken' : videoWidth ? '' : 'unseen')
  }

  // The browser's own menu would lead past the lock, to the files of the PC.
  const draw = (state: '' | 'unseen' | 'broken') =>
    render(
      html`<video class=${state} controls controlslist="nodownload noplaybackrate noremoteplayback" disablepictureinpicture autoplay
          src=${address} ${ref(begin)} @loadedmetadata=${look} @error=${look} @ended=${() => tell('film-has-ended')}></video>
        ${heldBackHint}${state ? unseen : nothing}`,
      place,
    )
  draw('')
}

/** Says whether a film goes on. One that waits for a message to be read aloud does too: the class has yet to see it. */
function goesOn(film: HTMLVideoElement, isHeldBack: () => boolean): () => boolean {
  let seenAt = 0
  let movedAt = performance.now()
  return () => {
    const now = performance.now()
    if (isHeldBack() || film.currentTime !== seenAt) movedAt = now
    seenAt = film.currentTime
    return !film.ended && !film.error && (isHeldBack() || !film.paused) && now - movedAt < STUCK_MS
  }
}
