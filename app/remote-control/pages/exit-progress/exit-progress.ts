import { ask, follow } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { drawWindowHead } from '../../../page-kit/window-head'

drawWindowHead()

follow(ask('get-desktop-exit-state'), 'desktop-exit-state', ({ message }) => {
  element('status').textContent = message || '正在处理…'
})
