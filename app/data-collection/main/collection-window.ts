import { screen } from 'electron'
import type { Core } from '../../desktop/main/core'
import { createFeatureWindow } from '../../desktop/main/feature-window'
import { fromWindow } from '../../desktop/main/senders'
import { type Fields, firstText } from '../../desktop/shared/read'
import { screenScale } from '../../desktop/shared/screen-scale'
import { type DataCollectionPush, readTask } from '../shared/collection'

const MOST = { width: 1200, height: 900 }
const PART_OF_SCREEN = 0.9

/** The window in which one form is filled in. Opened for another one, it turns to that. */
export function createCollectionWindow({
  openPage,
  placement,
  announcer,
  channels,
}: Pick<Core, 'openPage' | 'placement' | 'announcer' | 'channels'>) {
  let shown: DataCollectionPush | undefined

  const collectionWindow = createFeatureWindow(() => {
    const { bounds, workArea } = screen.getPrimaryDisplay()
    const length = (side: 'width' | 'height') => Math.round(Math.min(MOST[side] * screenScale(bounds), PART_OF_SCREEN * workArea[side]))
    const [width, height] = [length('width'), length('height')]
    const window = openPage({
      page: 'data-collection',
      options: {
        x: workArea.x + Math.round((workArea.width - width) / 2),
        y: workArea.y + Math.round((workArea.height - height) / 2),
        width,
        height,
        frame: false,
        transparent: true,
        resizable: false,
        alwaysOnTop: true,
      },
      onLoaded: tellPage,
    })
    placement.keepOnScreen(window)
    return window
  })

  function tellPage() {
    if (shown) announcer.pushToWindow(collectionWindow.current(), 'load-data-collection', shown)
  }

  channels.hear('close-data-collection-window', fromWindow(collectionWindow.current), collectionWindow.close)

  return {
    open({ task, classInfo }: Fields) {
      shown = { task: readTask(task), classInfo: { id: firstText(classInfo, 'id'), name: firstText(classInfo, 'name') } }
      if (!collectionWindow.open().created) tellPage()
    },
    close: collectionWindow.close,
  }
}
