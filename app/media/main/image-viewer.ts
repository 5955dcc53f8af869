import { pathToFileURL } from 'node:url'
import type { Rectangle } from 'electron'
import type { Core } from '../../desktop/main/core'
import { createFeatureWindow } from '../../desktop/main/feature-window'
import { fromWindow } from '../../desktop/main/senders'

/** The window that shows one picture of this PC. Another picture takes its place. */
export function createImageViewer({
  openPage,
  announcer,
  channels,
  placement,
  workArea,
}: Pick<Core, 'openPage' | 'announcer' | 'channels' | 'placement'> & { workArea: () => Rectangle }) {
  let path = ''
  const tellPage = () => announcer.pushToWindow(viewer.current(), 'image-path', pathToFileURL(path).href)

  const viewer = createFeatureWindow(() => {
    const { width, height } = workArea()
    return openPage({
      page: 'image-viewer',
      options: placement.fitBusinessWindowOptions({
        width: Math.min(1200, Math.round(width * 0.8)),
        height: Math.min(900, Math.round(height * 0.8)),
        minWidth: 600,
        minHeight: 400,
        autoHideMenuBar: true,
      }),
      onLoaded: tellPage,
    })
  })
  channels.hear('close-image-viewer', fromWindow(viewer.current), viewer.close)

  return function createImageViewerWindow(chosen: string): void {
    path = chosen
    if (!viewer.open().created) tellPage()
  }
}
