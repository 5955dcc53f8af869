import type { Core } from '../../desktop/main/core'
import { createFeatureWindow } from '../../desktop/main/feature-window'
import { fromWindow } from '../../desktop/main/senders'

/** Shows whoever sets a camera up whether codes can be read with it. */
export function createQrTest({ channels, senders, openPage, placement, windowTitles }: Core): void {
  const window = createFeatureWindow(() =>
    openPage({
      page: 'qr-test',
      options: {
        ...placement.fitBusinessWindowOptions({ width: 1500, height: 980, minWidth: 960, minHeight: 640, autoHideMenuBar: true }),
        title: windowTitles.qrTest,
      },
    }),
  )
  channels.hear('open-qr-test-window', senders.page('settings'), () => void window.open())
  channels.hear('close-qr-test-window', fromWindow(window.current), window.close)
}
