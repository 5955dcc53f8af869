import type { Core } from '../../desktop/main/core'
import { createHiddenPage } from '../../desktop/main/hidden-page'
import { fromWindow } from '../../desktop/main/senders'
import { between } from '../../desktop/shared/read'

/** The next name is often called soon, and should not wait for a window. */
const IDLE_MS = 60_000

/** Where a sound is, in seconds; its length is 0 while nobody knows it. */
export interface SoundProgress {
  at: number
  length: number
}

/** Resolves when the sound has ended: true when it was played to its end. `volume` is 0 to 100. */
export type PlaySound = (
  address: string,
  volume: number,
  signal: AbortSignal,
  more?: { /** In seconds: where it was interrupted. */ from?: number; follow?: (progress: SoundProgress) => void },
) => Promise<boolean>

interface Sound {
  id: number
  address: string
  volume: number
  from: number
  follow(progress: SoundProgress): void
  end(failure: string): void
}

/**
 * Plays sounds in a page of their own that is never shown, whatever page asked: no page has to be let into, and one that
 * reloads does not cut a sentence. No program of the PC is needed.
 */
export function createSpeechPlayer(core: Pick<Core, 'clock' | 'channels' | 'announcer' | 'openPage'>) {
  const { clock, channels, announcer } = core
  const playing = new Map<number, Sound>()
  let lastId = 0
  let cancelClose = () => {}
  const player = createHiddenPage(core, 'speech-player', {
    loaded: () => playing.forEach(start),
    lost() {
      for (const sound of playing.values()) sound.end('the player is gone')
    },
  })

  channels.hear('speech-sound-ended', fromWindow(player.current), ({ id, failure }) => playing.get(id)?.end(failure))
  channels.hear('speech-sound-progress', fromWindow(player.current), ({ id, ...progress }) => playing.get(id)?.follow(progress))

  function start({ id, address, volume, from }: Sound) {
    announcer.pushToWindow(player.current(), 'speech-sound-play', { id, address, volume, from })
  }

  const play: PlaySound = (address, volume, signal, { from = 0, follow = () => {} } = {}) =>
    new Promise((resolve) => {
      if (signal.aborted) return resolve(false)
      const stop = () => {
        announcer.pushToWindow(player.current(), 'speech-sound-stop', sound.id)
        sound.end('stopped')
      }
      const sound: Sound = {
        id: ++lastId,
        address,
        volume: between(volume, 0, 100) / 100,
        from,
        follow,
        end(failure) {
          if (!playing.delete(sound.id)) return
          signal.removeEventListener('abort', stop)
          if (failure) console.warn('[TTS] audio not played to its end:', failure)
          if (!playing.size) cancelClose = clock.after(IDLE_MS, player.close)
          resolve(!failure)
        },
      }
      signal.addEventListener('abort', stop)
      playing.set(sound.id, sound)
      cancelClose()
      player.open()
      if (player.isLoaded()) start(sound)
    })
  return play
}
