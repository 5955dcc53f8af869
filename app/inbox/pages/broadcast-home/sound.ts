import { html } from 'lit-html'
import { hearShell } from '../../../dashboard/kit/shell-messages'
import { listen } from '../../../page-kit/channels'
import { icon } from '../../../page-kit/icons'
import type { InboxMessageRecord } from '../../shared/inbox-message'

/** One for the whole page, so that nobody hears two messages at once. */
const audio = new Audio()
let current = ''
let state: 'loading' | 'playing' | 'failed' | 'silent' = 'silent'
let redraw = () => {}

/** Calls `draw` as a sound goes on. */
export function followSound(draw: () => void): void {
  redraw = draw
  const enter = (next: typeof state) => () => {
    state = next
    draw()
  }
  audio.onplaying = enter('playing')
  audio.onended = enter('silent')
  audio.onerror = enter('failed')
  audio.ontimeupdate = draw
  listen('inbox-silenced', stopSound)
  // Nobody could stop it from another tool.
  hearShell('dashboard-tool-left', stopSound)
}

function play({ id, mediaUrl }: InboxMessageRecord): void {
  current = id
  state = 'loading'
  audio.src = mediaUrl
  redraw()
  audio.play().catch((error) => {
    // Another message was started, or this one was stopped.
    if (error.name === 'AbortError' || current !== id) return
    state = 'failed'
    redraw()
  })
}

export function stopSound(): void {
  audio.pause()
  state = 'silent'
  redraw()
}

/** Plays a voice message from its beginning, and stops it. */
export function soundButton(message: InboxMessageRecord) {
  const now = message.id === current ? state : 'silent'
  const isOn = now === 'playing' || now === 'loading'
  const { currentTime, duration } = audio
  const part = now === 'playing' && duration > 0 && Number.isFinite(duration) ? currentTime / duration : 0
  return html`<div class="sound">
    <button class="button soft" @click=${() => (isOn ? stopSound() : play(message))}>${icon(isOn ? 'stop' : 'play')}${isOn ? '停止' : now === 'failed' ? '重试' : '播放'}</button>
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

const clock = (seconds: number) => `${Math.floor(seconds / 60)}:${String(Math.floor(seconds % 60)).padStart(2, '0')}`
