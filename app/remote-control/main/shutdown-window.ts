import type { Rectangle, Screen } from 'electron'
import { every } from '../../desktop/main/clock'
import type { Core } from '../../desktop/main/core'
import { createFeatureWindow } from '../../desktop/main/feature-window'
import { fromWindow } from '../../desktop/main/senders'
import { createTopmost } from '../../desktop/main/topmost'
import { setFixedBounds } from '../../desktop/main/window-bounds'
import type { ShutdownConfirmationPayload } from '../shared/shutdown'
import { CARD } from './exit-windows'

const LOOK_EVERY_MS = 1000
const SIZE = { width: 640, height: 520 }
/** The window as one line, which has room above the window of a call on any screen. */
const BAR = { width: 860, height: 84 }

/** Shows the countdown above everything else, the lock and what people send included: anybody may say no. */
export function createShutdownWindow(
  { clock, channels, openPage, placement, stage }: Pick<Core, 'clock' | 'channels' | 'openPage' | 'placement' | 'stage'>,
  screen: Pick<Screen, 'getDisplayMatching'>,
) {
  const hold = createTopmost(clock)
  /** Where the phone stood when the countdown got its own place. */
  let phoneThen: Rectangle | undefined

  const shutdownWindow = createFeatureWindow(() => {
    const phone = phonePlace()
    phoneThen = phone
    const window = openPage({
      page: 'remote-shutdown',
      uninvited: true,
      layer: 'shutdown',
      options: { ...CARD, title: '远程关机', skipTaskbar: true, ...boundsBeside(phone) },
    })
    placement.keepOnScreen(window)
    // Also while Windows shuts down, or has refused to.
    window.once('closed', every(clock, LOOK_EVERY_MS, makeRoom))
    return window
  })
  const isOwnPage = fromWindow(shutdownWindow.current)
  channels.hear('close-remote-shutdown', isOwnPage, shutdownWindow.close)

  const phonePlace = () => stage.now().find(({ kind }) => kind === 'call')?.place

  /** Where the window stands beside that of a teacher's call, which nobody could answer behind it. */
  function boundsBeside(phone: Rectangle | undefined) {
    const { x, y, width, height, resizable } = placement.fitBusinessWindowOptions({ ...CARD, ...(phone ? BAR : SIZE) })
    if (!phone) return { x, y, width, height, resizable }
    const { workArea } = screen.getDisplayMatching(phone)
    const above = phone.y - height
    return { x, y: above >= workArea.y ? above : workArea.y + workArea.height - height, width, height, resizable }
  }

  function makeRoom(): void {
    const [window, phone] = [shutdownWindow.current(), phonePlace()]
    if (!window || JSON.stringify(phone) === JSON.stringify(phoneThen)) return
    phoneThen = phone
    const { x, y, width, height } = boundsBeside(phone)
    setFixedBounds(window, { x, y, width, height })
  }

  return {
    isOwnPage,
    /** Call every second while the class can still say no: whoever closes the window finds it again. */
    render({ phase }: ShutdownConfirmationPayload): void {
      // That the countdown was cancelled is told only where its window is still open.
      if (phase !== 'cancelled' && !shutdownWindow.current()) shutdownWindow.open()
      const shown = shutdownWindow.current()
      if (shown && phase === 'pending') hold(shown, { retries: [0] })
    },
  }
}
