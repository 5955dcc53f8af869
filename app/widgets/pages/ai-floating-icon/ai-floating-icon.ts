import { tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { drawIcons } from '../../../page-kit/icons'
import { floatPanel } from '../../kit/floating-panel'

drawIcons()
floatPanel(element('entry'))
element('open').onclick = () => tell('open-ai-solver')
element('close').onclick = () => tell('close-ai-floating-icon')

let passes = false

/** Beside the button a mouse reaches what lies below. A finger comes without moving first, and must find the button. */
function letMousePass(next: boolean): void {
  // Said again at each move: once the mouse has left, the window takes it by itself, without a word.
  if (!next && !passes) return
  passes = next
  tell('set-ignore-mouse-events', next)
}
window.onpointermove = ({ target, pointerType, buttons }) =>
  letMousePass(pointerType === 'mouse' && !buttons && !(target as Element).closest('button'))
