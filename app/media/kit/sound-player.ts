import { html } from 'lit-html'
import { icon } from '../../page-kit/icons'

/**
 * One player for a whole page, so that nobody hears two sounds at once. It is drawn for each sound by `view`, under the
 * name that the sound was started with; `redraw` runs as it goes on. Goes with sound-player.css.
 */
export function createSoundPlayer(redraw: () => void) {
  const audio = new Audio()
  let current = ''
  let state: 'loading' | 'playing' | 'failed' | 'silent' = 'silent'

  const enter = (next: typeof state) => () => {
    state = next
    redraw()
  }
  audio.onplaying = enter('playing')
  audio.onended = enter('silent')
  audio.onerror = enter('failed')
  audio.ontimeupdate = redraw

  function play(name: string, address: string): void {
    current = name
    state = 'loading'
    audio.src = address
    redraw()
    audio.play().catch((error) => {
      // Another sound was started, or this one was stopped.
      if (error.name === 'AbortError' || current !== name) return
      enter('failed')()
    })
  }

  function stop(): void {
    audio.pause()
    enter('silent')()
  }

  /** Plays a sound from its beginning, and stops it. */
  function view(name: string, address: string) {
    const now = name === current ? state : 'silent'
    const isOn = now === 'playing' || now === 'loading'
    const { currentTime, duration } = audio
    const part = now === 'playing' && duration > 0 && Number.isFinite(duration) ? currentTime / duration : 0
    return html`<div class="sound">
      <button class="button soft" @click=${() => (isOn ? stop() : play(name, address))}>
        ${icon(isOn ? 'stop' : 'play')}${isOn ? '停止' : now === 'failed' ? '重试' : '播放'}</button>
      <div class="progress"><i style="width: ${part * 100}%"></i></div>
      <span class=${now === 'failed' ? 'problem' : 'faint'} role="status">${
        now === 'failed'
          ? '音频加载失败，请点击重试'
          : now === 'loading'
            ? '加载音频中...'
            : now === 'playing'
              ? `${clock(currentTime)}${Number.isFinite(duration) ? ` / ${clock(duration)}` : ''}`
              : '语音消息'
      }</span>
    </div>`
  }

  return { audio, play, stop, view }
}

const clock = (seconds: number) => `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, '0')}`
