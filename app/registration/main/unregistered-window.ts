import type { BrowserWindow } from 'electron'
import type { Core } from '../../desktop/main/core'
import { createFeatureWindow } from '../../desktop/main/feature-window'
import { sendWhenLoaded } from '../../desktop/main/pushes'
import { fromWindow } from '../../desktop/main/senders'
import { createTopmost } from '../../desktop/main/topmost'
import type { Unregistered } from '../shared/channels'

const LOOK_EVERY_MS = 1000
/** How long quitting waits for somebody to read the names: nobody may be there any more. */
const LONGEST_LAST_LOOK_MS = 60_000

/** Names on the screen whom a press could not register, whatever has become of the page that it came from. */
export function createUnregisteredWindow({
  clock,
  channels,
  openPage,
  placement,
  announcer,
  supervision,
}: Pick<Core, 'clock' | 'channels' | 'openPage' | 'placement' | 'announcer' | 'supervision'>) {
  const hold = createTopmost(clock)
  let lists: Unregistered[] = []

  const noticeWindow = createFeatureWindow(() => {
    const options = { width: 760, height: 410, title: '登记结果', show: false, frame: false, transparent: true, alwaysOnTop: true }
    const window = openPage({ page: 'unregistered', options: placement.fitBusinessWindowOptions(options), onLoaded: tellPage })
    sendWhenLoaded(window, () => look(window))
    placement.keepOnScreen(window)
    window.once('closed', () => {
      lists = []
    })
    return window
  })

  const tellPage = () => announcer.pushToWindow(noticeWindow.current(), 'unregistered', lists)

  /** Shows the window, and hides it while the PC is locked, when nobody is to read the names. */
  function look(window: BrowserWindow): void {
    if (window.isDestroyed()) return
    const isLocked = supervision.isLocked()
    if (isLocked && window.isVisible()) window.hide()
    if (!isLocked && !window.isVisible()) {
      // The keyboard stays with whoever is typing.
      window.showInactive()
      hold(window)
    }
    clock.after(LOOK_EVERY_MS, () => look(window))
  }

  channels.hear('close-unregistered', fromWindow(noticeWindow.current), noticeWindow.close)

  return {
    isOpen: () => lists.length > 0,
    /** Settles once somebody has closed the window, or has had the time to. Quitting waits for it. */
    whenRead: () =>
      new Promise<void>((resolve) => {
        const window = noticeWindow.current()
        if (!window || !lists.length) return resolve()
        window.once('closed', resolve)
        clock.after(LONGEST_LAST_LOOK_MS, resolve)
      }),
    tell(list: Unregistered) {
      lists = [...lists, list]
      const window = noticeWindow.current()
      if (window) sendWhenLoaded(window, tellPage)
      else noticeWindow.open()
    },
    clear() {
      lists = []
      noticeWindow.close()
    },
  }
}
