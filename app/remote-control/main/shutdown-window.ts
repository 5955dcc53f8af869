import type { Core } from '../../desktop/main/core'
import { createFeatureWindow } from '../../desktop/main/feature-window'
import { fromWindow } from '../../desktop/main/senders'
import { createTopmost } from '../../desktop/main/topmost'
import type { ShutdownConfirmationPayload } from '../shared/shutdown'
import { CARD } from './exit-windows'

/** Shows the countdown above everything else, the lock and what people send included: anybody may say no. */
export function createShutdownWindow({
  clock,
  channels,
  openPage,
  placement,
}: Pick<Core, 'clock' | 'channels' | 'openPage' | 'placement'>) {
  const hold = createTopmost(clock)
  const shutdownWindow = createFeatureWindow(() => {
    const options = { ...CARD, width: 640, height: 520, title: '远程关机', skipTaskbar: true }
    const window = openPage({
      page: 'remote-shutdown',
      uninvited: true,
      layer: 'shutdown',
      options: placement.fitBusinessWindowOptions(options),
    })
    placement.keepOnScreen(window)
    return window
  })
  const isOwnPage = fromWindow(shutdownWindow.current)
  channels.hear('close-remote-shutdown', isOwnPage, shutdownWindow.close)

  return {
    isOwnPage,
    /** Call every second while the class can still say no: whoever closes the window finds it again. */
    render({ phase }: ShutdownConfirmationPayload): void {
      // What is over is told where the countdown was seen.
      if (phase !== 'cancelled' && !shutdownWindow.current()) shutdownWindow.open()
      const shown = shutdownWindow.current()
      if (shown && phase === 'pending') hold(shown, { retries: [0] })
    },
  }
}
