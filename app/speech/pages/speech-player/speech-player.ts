import { listen, tell } from '../../../page-kit/channels'

/** A sound that makes no progress for so long will not come any more. */
const PATIENCE_MS = 15_000

/** All sounds that play or are paused, by their ids. */
const sounds = new Map<number, HTMLAudioElement>()

listen('speech-sound-play', ({ id, address, volume, from }) => {
  const audio = sounds.get(id) ?? load(id, address)
  audio.volume = volume
  if (!audio.currentTime) audio.currentTime = from
  audio.play().catch((error: Error) => {
    // The sound was paused again before it began.
    if (error.name !== 'AbortError') end(id, String(error))
  })
})
listen('speech-sound-pause', (id) => sounds.get(id)?.pause())
listen('speech-sound-stop', silence)

function load(id: number, address: string): HTMLAudioElement {
  const audio = new Audio(address)
  sounds.set(id, audio)
  let impatience = 0
  const wait = () => {
    clearTimeout(impatience)
    impatience = window.setTimeout(end, PATIENCE_MS, id, 'no progress')
  }
  audio.onplay = wait
  audio.onpause = () => clearTimeout(impatience)
  audio.ontimeupdate = () => {
    if (audio.paused) return
    wait()
    const { currentTime, duration } = audio
    if (currentTime) tell('speech-sound-progress', { id, at: currentTime, length: Number.isFinite(duration) ? duration : 0 })
  }
  audio.onended = () => end(id)
  audio.onerror = () => end(id, audio.error?.message || 'no sound that can be played')
  return audio
}

function end(id: number, failure = ''): void {
  if (!sounds.has(id)) return
  silence(id)
  tell('speech-sound-ended', { id, failure })
}

function silence(id: number): void {
  const audio = sounds.get(id)
  sounds.delete(id)
  audio?.pause()
  // Lets go of the file, which is deleted soon.
  audio?.removeAttribute('src')
  audio?.load()
}
