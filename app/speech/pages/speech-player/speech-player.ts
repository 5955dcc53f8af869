import { listen, tell } from '../../../page-kit/channels'

/** A sound that makes no progress for so long will not come any more. */
const PATIENCE_MS = 15_000

const playing = new Map<number, HTMLAudioElement>()

listen('speech-sound-play', ({ id, address, volume, from }) => {
  const audio = new Audio(address)
  audio.volume = volume
  audio.currentTime = from
  playing.set(id, audio)

  const end = (failure = '') => {
    clearTimeout(impatience)
    if (playing.get(id) !== audio) return
    silence(id)
    tell('speech-sound-ended', { id, failure })
  }
  const giveUp = () => end('no progress')
  let impatience = setTimeout(giveUp, PATIENCE_MS)
  audio.ontimeupdate = () => {
    clearTimeout(impatience)
    impatience = setTimeout(giveUp, PATIENCE_MS)
    const { currentTime, duration } = audio
    if (currentTime) tell('speech-sound-progress', { id, at: currentTime, length: Number.isFinite(duration) ? duration : 0 })
  }
  audio.onended = () => end()
  audio.onerror = () => end(audio.error?.message || 'no sound that can be played')
  audio.play().catch((error) => end(String(error)))
})

listen('speech-sound-stop', silence)

function silence(id: number) {
  const audio = playing.get(id)
  playing.delete(id)
  audio?.pause()
  // Lets go of the file, which is deleted soon.
  audio?.removeAttribute('src')
  audio?.load()
}
