import { tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { drawIcons } from '../../../page-kit/icons'
import { floatPanel } from '../../kit/floating-panel'

drawIcons()
floatPanel(element('entry'))
element('open').onclick = () => tell('open-ai-solver')
element('close').onclick = () => tell('close-ai-floating-icon')

let passes = false

/**
 * Lets the mouse reach what lies below the window, except at its buttons. A finger does not move before it presses, and must always
 * find them.
 */
function letMousePass(next: boolean): void {
  // This is said again at each move: once the mouse has left, the window takes presses again by itself, and does not tell.
  if (!next && !passes) return
  passes = next
  tell('set-ignore-mouse-events', next)
}
window.onpointermove = ({ target, pointerType, buttons }) =>
  letMousePass(pointerType === 'mouse' && !buttons && !(target as Element).closest('button'))
