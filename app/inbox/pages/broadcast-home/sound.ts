import { html, nothing } from 'lit-html'
import { hearShell } from '../../../dashboard/kit/shell-messages'
import { createSoundPlayer } from '../../../media/kit/sound-player'
import { icon } from '../../../page-kit/icons'
import type { InboxMessageRecord } from '../../shared/inbox-message'

let redraw = () => {}
const player = createSoundPlayer(() => redraw())

export const stopSound = player.stop

/** Calls `draw` as a sound goes on. */
export function followSound(draw: () => void): void {
  redraw = draw
  // A sound ends with the page: from another tool nobody could stop it.
  hearShell('dashboard-tool-left', stopSound)
}

/** Stops the sound from anywhere on the page: the message that it belongs to may be deleted, on another page of the list, or further down. */
export const stopButton = () =>
  player.playing() ? html`<button class="button soft" @click=${stopSound}>${icon('stop')}停止播放</button>` : nothing

export function endSoundOf(ids: readonly string[]): void {
  if (ids.includes(player.playing() ?? '')) stopSound()
}

export const soundButton = ({ id, mediaUrl }: InboxMessageRecord) => player.view(id, mediaUrl, 'aside')
