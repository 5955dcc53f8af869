import { hearShell } from '../../../dashboard/kit/shell-messages'
import { createSoundPlayer } from '../../../media/kit/sound-player'
import { listen } from '../../../page-kit/channels'
import type { InboxMessageRecord } from '../../shared/inbox-message'

let redraw = () => {}
const player = createSoundPlayer(() => redraw())

export const stopSound = player.stop

/** Calls `draw` as a sound goes on. */
export function followSound(draw: () => void): void {
  redraw = draw
  listen('inbox-silenced', stopSound)
  // Nobody could stop it from another tool.
  hearShell('dashboard-tool-left', stopSound)
}

export const soundButton = ({ id, mediaUrl }: InboxMessageRecord) => player.view(id, mediaUrl)
