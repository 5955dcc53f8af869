import { html, nothing, render, type TemplateResult } from 'lit-html'
import { ref } from 'lit-html/directives/ref.js'
import { heldBackHint, shareSound } from '../../../media/kit/film-sound'
import { tell } from '../../../page-kit/channels'

/**
 * Plays a film as large as there is room, and keeps its message on the screen meanwhile. Old PCs cannot decode what new phones film:
 * `unseen` then says so for as long as the message stands, while the sound may go on.
 */
export function showFilm(place: HTMLElement, address: string, unseen: TemplateResult): void {
  const look = ({ target }: Event) => {
    const { error, videoWidth } = target as HTMLVideoElement
    draw(error ? 'broken' : videoWidth ? '' : 'unseen')
  }
  const follow = ({ target }: Event) => {
    const { paused, ended, error } = target as HTMLVideoElement
    const plays = !paused && !ended && !error
    document.body.classList.toggle('film-plays', plays)
    tell('film-plays', plays)
  }
  const fail = (event: Event) => {
    look(event)
    follow(event)
  }

  // The browser's own menu would lead past the lock, to the files of the PC.
  const draw = (state: '' | 'unseen' | 'broken') =>
    render(
      html`<video class=${state} controls controlslist="nodownload noplaybackrate noremoteplayback" disablepictureinpicture autoplay
          src=${address} ${ref(shareSound)} @loadedmetadata=${look} @error=${fail} @playing=${follow} @pause=${follow} @ended=${follow}></video>
        ${heldBackHint}${state ? unseen : nothing}`,
      place,
    )
  draw('')
}
