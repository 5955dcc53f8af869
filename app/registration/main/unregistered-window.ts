import type { Core } from '../../desktop/main/core'
import { createFeatureWindow } from '../../desktop/main/feature-window'
import { sendWhenLoaded } from '../../desktop/main/pushes'
import { fromWindow } from '../../desktop/main/senders'
import type { Unregistered } from '../shared/channels'

const LOOK_EVERY_MS = 1000

/** Names on the screen whom a press could not register, whatever has become of the page that it came from. */
export function createUnregisteredWindow({
  clock,
  channels,
  openPage,
  placement,
  announcer,
  supervision,
}: Pick<Core, 'clock' | 'channels' | 'openPage' | 'placement' | 'announcer' | 'supervision'>) {
  let lists: Unregistered[] = []

  const noticeWindow = createFeatureWindow(() => {
    const options = { width: 760, height: 410, title: '登记结果', show: false, frame: false, transparent: true, alwaysOnTop: true }
    const window = openPage({ page: 'unregistered', options: placement.fitBusinessWindowOptions(options), onLoaded: tellPage })
    placement.keepOnScreen(window)
    window.once('closed', () => {
      lists = []
    })
    return window
  })

  function tellPage() {
    const window = noticeWindow.current()
    announcer.pushToWindow(window, 'unregistered', lists)
    // Whoever is at the keyboard goes on.
    if (!window?.isVisible()) window?.showInactive()
  }

  /** Names are for nobody who stands before a locked PC. */
  function open() {
    if (!lists.length) return
    const window = noticeWindow.current()
    if (supervision.isLocked()) clock.after(LOOK_EVERY_MS, open)
    else if (window) sendWhenLoaded(window, tellPage)
    else noticeWindow.open()
  }

  channels.hear('close-unregistered', fromWindow(noticeWindow.current), noticeWindow.close)

  return {
    tell(list: Unregistered) {
      lists = [...lists, list]
      open()
    },
    clear() {
      lists = []
      noticeWindow.close()
    },
  }
}
