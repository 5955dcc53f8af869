import type { BrowserWindow } from 'electron'
import type { Sender } from '../../desktop/main/channels'
import type { Core } from '../../desktop/main/core'
import { fromTopFrame } from '../../desktop/main/senders'
import { FLOATING_WINDOW } from '../../desktop/main/topmost'
import { setFixedBounds } from '../../desktop/main/window-bounds'
import { assign } from '../../desktop/shared/assign'
import type { EdgeShortcutsState } from '../shared/channels'
import type { Box, Placement } from '../shared/geometry'

type Kind = 'capsule' | 'panel'

interface Half {
  kind: Kind
  window: BrowserWindow | null
  /** Its page can draw. */
  ready: boolean
  wanted: boolean
  place: Box | null
}

/** The two windows at the screen's edge. Once made they are kept, so that the panel is there as soon as it is wanted. */
export function createEdgeWindows({
  openPage,
  announcer,
  displayName,
  letMouseThrough,
}: Pick<Core, 'openPage' | 'announcer' | 'displayName' | 'letMouseThrough'>) {
  const capsule: Half = { kind: 'capsule', window: null, ready: false, wanted: false, place: null }
  const panel: Half = { ...capsule, kind: 'panel' }
  const halves = [capsule, panel]

  function create(half: Half, bounds: Box): void {
    const window = openPage({
      page: 'edge-shortcuts',
      bridge: 'edge-shortcuts',
      unseen: !half.wanted,
      query: { kind: half.kind, letter: displayName.slice(0, 1) },
      options: {
        ...FLOATING_WINDOW,
        backgroundColor: '#10352a',
        ...bounds,
        movable: false,
        fullscreenable: false,
        // The handle leaves the keyboard to the slides. The panel takes it, and gives it back when it closes.
        focusable: half.kind === 'panel',
        webPreferences: { backgroundThrottling: false },
      },
    })
    assign(half, { window, ready: false, place: bounds })
    window.once('closed', () => {
      if (half.window === window) assign(half, { window: null, ready: false })
    })
    // Slides take the screen back as soon as they are touched; the panel stays until somebody closes it.
    window.on('blur', () => half.wanted && raise(half))
  }

  // A window that is closing loses the keyboard when it is gone already.
  const raise = ({ window }: Half) => void (window?.isDestroyed() || window?.moveTop())

  function settle(half: Half): void {
    const { kind, window, ready, wanted } = half
    if (!window || !ready || window.isVisible() === wanted) return
    if (!wanted) return void window.hide()
    window.showInactive()
    raise(half)
    if (kind === 'panel') window.focus()
  }

  const isOf =
    (...asked: Half[]): Sender =>
    (speaker) =>
      asked.some(({ window }) => fromTopFrame(() => window)(speaker))

  return {
    /** The pages of both windows, or of one. */
    own: isOf(capsule, panel),
    isCapsule: isOf(capsule),

    show(wanted: Record<Kind, boolean>, placement: Placement): void {
      for (const half of halves) {
        const { kind, place, window } = half
        const bounds = placement[kind]
        half.wanted = wanted[kind]
        if (!window && wanted.capsule) create(half, bounds)
        else if (window && JSON.stringify(place) !== JSON.stringify(bounds)) {
          half.place = bounds
          setFixedBounds(window, bounds)
        }
        settle(half)
      }
    },
    hide(): void {
      for (const half of halves) {
        half.wanted = false
        settle(half)
      }
    },
    /** The page of this window can draw now. */
    markReady(isCapsule: boolean): void {
      const half = isCapsule ? capsule : panel
      half.ready = true
      settle(half)
    },
    /** Call again and again: full-screen programs take the top for themselves. */
    raise: () => halves.filter(({ wanted }) => wanted).forEach(raise),
    tell(state: EdgeShortcutsState): void {
      for (const { window } of halves) announcer.pushToWindow(window, 'edge-shortcuts-state', state)
    },
    /** Lets the mouse through the panel's window where it shows nothing; the page still hears where it is. */
    letMouseThrough: (through: boolean) => void (panel.window && letMouseThrough(panel.window, through)),
    destroy(): void {
      for (const { window } of halves) if (window && !window.isDestroyed()) window.destroy()
    },
  }
}

export type EdgeWindows = ReturnType<typeof createEdgeWindows>
