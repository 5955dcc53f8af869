import { tell } from '../../page-kit/channels'
import { reportDrag } from '../../page-kit/report-drag'

/** Lets people pull a floating window to the size they want, by a handle at its lower right corner (`resize-window.css`). */
export function resizeWindow(): void {
  const corner = document.createElement('div')
  corner.className = 'resize-corner'
  corner.title = '拖动调整大小'
  document.body.append(corner)

  /** What has to be added to the pointer's place to get the size that the window is to have. */
  let offset = { width: 0, height: 0 }
  reportDrag(corner, (drag) => {
    if (drag.phase === 'start') offset = { width: innerWidth - drag.screenX, height: innerHeight - drag.screenY }
    else if (drag.phase === 'move') tell('resize-window', { width: offset.width + drag.screenX, height: offset.height + drag.screenY })
    else tell('save-floating-window-position')
  })
}
