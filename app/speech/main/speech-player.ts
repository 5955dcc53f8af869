import type { Core } from '../../desktop/main/core'
import { createHiddenPage } from '../../desktop/main/hidden-page'
import { fromWindow } from '../../desktop/main/senders'
import { between } from '../../desktop/shared/read'

/** How long the page stays open after a sound: the next name is often called soon, and should not wait for a window. */
const IDLE_MS = 60_000
/** A sound that is longer goes on where it was interrupted. A shorter one begins anew, since half of it would tell nobody anything. */
const LONG_SECONDS = 30

/** Where a sound is, in seconds; its length is 0 while nobody knows it. */
export interface SoundProgress {
  at: number
  length: number
}

/** Resolves when the sound has ended: true when it was played to its end. `volume` is 0 to 100. */
export type PlaySound = (address: string, volume: number, signal: AbortSignal) => Promise<boolean>

interface Sound {
  id: number
  address: string
  volume: number
  progress: SoundProgress
  follow(progress: SoundProgress): void
  /** Ends the sound. Only there while it plays. */
  end?: (failure: string) => void
}

/**
 * Plays sounds in a page of their own that is never shown, whatever page asked: one that reloads does not cut a sentence. No
 * program of the PC is needed.
 */
export function createSpeechPlayer(core: Pick<Core, 'clock' | 'channels' | 'announcer' | 'openPage'>) {
  const { clock, channels, announcer } = core
  const sounds = new Map<number, Sound>()
  let lastId = 0
  let cancelClose = () => {}
  const player = createHiddenPage(core, 'speech-player', {
    loaded: () => sounds.forEach(start),
    lost() {
      for (const { end } of sounds.values()) end?.('the player is gone')
    },
  })

  channels.hear('speech-sound-ended', fromWindow(player.current), ({ id, failure }) => sounds.get(id)?.end?.(failure))
  channels.hear('speech-sound-progress', fromWindow(player.current), ({ id, ...progress }) => {
    const sound = sounds.get(id)
    if (!sound?.end) return
    sound.progress = progress
    sound.follow(progress)
  })

  /** Begins a sound, or goes on with it. The player's page may have been opened anew, so it is told where the sound was. */
  function start({ id, address, volume, progress, end }: Sound): void {
    if (end) announcer.pushToWindow(player.current(), 'speech-sound-play', { id, address, volume, from: progress.at })
  }

  /** Plays one sound, which others may interrupt. A long one is only paused then, until `close`. */
  function openTrack(follow: Sound['follow'] = () => {}) {
    let sound: Sound | undefined
    const goesOn = () => !!sound && Math.max(sound.progress.at, sound.progress.length) > LONG_SECONDS

    function close(): void {
      if (!sound) return
      announcer.pushToWindow(player.current(), 'speech-sound-stop', sound.id)
      sounds.delete(sound.id)
      sound = undefined
      if (!sounds.size) cancelClose = clock.after(IDLE_MS, player.close)
    }

    const play: PlaySound = (address, volume, signal) =>
      new Promise((resolve) => {
        if (signal.aborted) return resolve(false)
        if (sound?.address !== address) close()
        const own: Sound = sound ?? { id: ++lastId, address, volume: between(volume, 0, 100) / 100, progress: { at: 0, length: 0 }, follow }
        const interrupt = () => {
          if (goesOn()) announcer.pushToWindow(player.current(), 'speech-sound-pause', own.id)
          own.end?.('interrupted')
        }
        own.end = (failure) => {
          own.end = undefined
          signal.removeEventListener('abort', interrupt)
          if (failure) console.warn('[TTS] audio not played to its end:', failure)
          if (!signal.aborted || !goesOn()) close()
          resolve(!failure)
        }
        signal.addEventListener('abort', interrupt)
        sound = own
        sounds.set(own.id, own)
        cancelClose()
        player.open()
        if (player.isLoaded()) start(own)
      })
    return { play, goesOn, close, address: () => sound?.address ?? '' }
  }

  return {
    openTrack,
    /** Plays a sound that begins anew after each interruption. */
    play(address: string, volume: number, signal: AbortSignal): Promise<boolean> {
      const track = openTrack()
      return track.play(address, volume, signal).finally(track.close)
    },
  }
}
