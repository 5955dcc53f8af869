import { html } from 'lit-html'
import { clockOf } from '../../desktop/shared/china-time'
import { listen, tell } from '../../page-kit/channels'
import { icon } from '../../page-kit/icons'
import type { SoundTurn } from '../../speech/shared/channels'

let asked = 0

/**
 * One player for a whole page. It is drawn for each sound by `view`, under the name that the sound was started with; `redraw`
 * runs as it goes on. Goes with sound-player.css. A sound is heard when its turn comes, as all that sounds in the classroom.
 */
export function createSoundPlayer(redraw: () => void) {
  let current = ''
  /** The id of the last request: the states of earlier ones are out of date. */
  let id = ''
  let now: { state: 'waiting' | 'playing' | 'failed' | 'silent'; at: number; length: number } = { state: 'silent', at: 0, length: 0 }

  function enter(next: typeof now): void {
    now = next
    redraw()
  }
  listen('sound-state', ({ id: told, state, at, length }) => {
    if (told === id) enter({ state: state === 'ended' ? 'silent' : state, at, length })
  })

  function play(name: string, address: string, turn: SoundTurn): void {
    if (id) tell('sound-stop', id)
    current = name
    id = `${location.pathname}-${performance.timeOrigin}-${++asked}`
    tell('sound-ask', { id, address, turn })
    enter({ state: 'waiting', at: 0, length: 0 })
  }

  function stop(): void {
    if (id) tell('sound-stop', id)
    id = ''
    enter({ state: 'silent', at: 0, length: 0 })
  }

  /** Draws the button that plays a sound from its beginning, or stops it, and how far the sound has come. */
  function view(name: string, address: string, turn: SoundTurn) {
    const { state, at, length } = name === current ? now : { state: 'silent', at: 0, length: 0 }
    const isOn = state === 'playing' || state === 'waiting'
    return html`<div class="sound">
      <button class="button soft" @click=${() => (isOn ? stop() : play(name, address, turn))}>
        ${icon(isOn ? 'stop' : 'play')}${isOn ? '停止' : state === 'failed' ? '重试' : '播放'}</button>
      <div class="progress"><i style="width: ${length ? (at / length) * 100 : 0}%"></i></div>
      <span class=${state === 'failed' ? 'problem' : 'faint'} role="status">${
        state === 'failed'
          ? '音频加载失败，请点击重试'
          : state === 'waiting'
            ? '其他声音结束后播放'
            : state === 'playing'
              ? at
                ? `${clock(at)}${length ? ` / ${clock(length)}` : ''}`
                : '加载音频中...'
              : '语音消息'
      }</span>
    </div>`
  }

  return {
    play,
    stop,
    view,
    /** The name of what is heard, or waits for its turn. */
    playing: () => (now.state === 'playing' || now.state === 'waiting' ? current : undefined),
    hasFailed: () => now.state === 'failed',
  }
}

const clock = (seconds: number) => clockOf(Math.floor(seconds), 1)
