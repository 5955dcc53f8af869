import { html, render } from 'lit-html'
import type { PointerDrag } from '../../../desktop/shared/pointer-drag'
import { element } from '../../../page-kit/element'
import { reportDrag } from '../../../page-kit/report-drag'
import { takeNoPress } from '../../../page-kit/take-no-press'
import type { EdgeShortcutsBridge, EdgeShortcutsState } from '../../shared/channels'
import { createPanel } from './panel'

declare const edgeShortcuts: EdgeShortcutsBridge

/** The second press of a double one, on the handle or in the menu, comes sooner; whoever knows the menu presses in it soon after. */
const DOUBLE_PRESS_MS = 350

// Two windows show this page: the handle that is always there, and the panel that it opens.
const query = new URLSearchParams(location.search)
const isPanel = query.get('kind') === 'panel'
const draw = isPanel ? createPanel(edgeShortcuts) : drawCapsule
let before: EdgeShortcutsState | undefined

edgeShortcuts.onState((state) => {
  document.documentElement.style.setProperty('--unit', `${state.scale}px`)
  document.body.className = state.side
  if (isPanel && before?.view !== state.view) takeNoPress(DOUBLE_PRESS_MS)
  // An entry that comes or goes by itself moves all others under the finger.
  else if (isPanel && before?.menu.length !== state.menu.length) takeNoPress()
  draw(state)
  // The grip is there only after the first state was drawn.
  if (!before) reportDrag(element('grip'), drag)
  before = state
})
edgeShortcuts.ready()

function drag(said: PointerDrag): void {
  edgeShortcuts.drag(said)
  // At once: the second press of a child would close what the first one opens.
  if (said.phase === 'end') takeNoPress()
}

function drawCapsule({ online, view }: EdgeShortcutsState): void {
  render(
    html`
      <button id="grip" class="capsule" aria-label="打开教室快捷入口，按住可移动" aria-expanded=${view !== 'closed'}
        title="${online ? '在线' : '离线'} · 点击打开，按住拖动" @click=${pressedByKey}>
        <i></i><b>${query.get('letter')}</b><span class=${online ? 'online' : ''}></span>
      </button>`,
    document.body,
  )
}

/** Opens or closes the panel for the keyboard only: a press by hand is told as a drag that moves nothing. */
function pressedByKey({ detail }: MouseEvent): void {
  if (!detail) edgeShortcuts.toggle()
}
