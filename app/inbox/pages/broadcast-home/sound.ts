import { hearShell } from '../../../dashboard/kit/shell-messages'
import { createSoundPlayer } from '../../../media/kit/sound-player'
import type { InboxMessageRecord } from '../../shared/inbox-message'

let redraw = () => {}
const player = createSoundPlayer(() => redraw())

export const stopSound = player.stop

/** Calls `draw` as a sound goes on. */
export function followSound(draw: () => void): void {
  redraw = draw
  // Nobody could stop it from another tool.
  hearShell('dashboard-tool-left', stopSound)
}

export const soundButton = ({ id, mediaUrl }: InboxMessageRecord) => player.view(id, mediaUrl, 'aside')
