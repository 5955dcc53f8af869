import { hearShell } from '../../../dashboard/kit/shell-messages'
import { ask, listen } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { takeNoPress } from '../../../page-kit/take-no-press'
import type { QuizWindowState } from '../../shared/channels'

export type Layout = 'single' | 'dual' | 'split'
const KEPT = 'wq.display.layout'
const LAYOUTS: readonly unknown[] = ['single', 'dual', 'split']

export type QuizLayout = ReturnType<typeof createLayout>

export interface LayoutNeeds {
  changed: () => void
  /** The main window's page has come back to this one, and has forgotten what it knew. */
  shellReturned: () => void
}

/** How the page uses its room: with the question alone on the whole screen, or with the teacher's operations beside it. */
export function createLayout({ changed, shellReturned }: LayoutNeeds) {
  let layout = read()
  let own: QuizWindowState = { success: true, standalone: false, fullscreen: false }
  /** Whether the main window frames this page and shows its figures. The window of both quizzes frames it too, and shows none. */
  let isInMainWindow = false
  let isCollapsed = false
  let areControlsOpen = false
  let [wasFull, wasCollecting] = [false, false]

  const isFull = () => own.fullscreen || document.fullscreenElement !== null
  const areControlsHidden = () => isFull() && !areControlsOpen

  /** The question has the room whenever an answer begins or the screen fills. */
  function sync(isCollecting: boolean): void {
    const begins = (isFull() && !wasFull) || (isCollecting && !wasCollecting)
    if (begins || !isFull()) areControlsOpen = false
    if (begins) (element('quiz-settings') as HTMLDetailsElement).open = false
    // Each press counts once: what ends an answer, or a full screen, stands where that was begun.
    if (isCollecting !== wasCollecting || isFull() !== wasFull) takeNoPress()
    ;[wasFull, wasCollecting] = [isFull(), isCollecting]
    const { classList, dataset } = document.body
    dataset.layout = layout
    classList.toggle('full', isFull())
    classList.toggle('collecting', isCollecting)
    classList.toggle('controls-hidden', areControlsHidden())
    classList.toggle('collapsed', isCollapsed && !isFull())
    element('top-bar').hidden = areControlsHidden() || (isInMainWindow && !isFull())
  }

  async function fill(on: boolean): Promise<void> {
    if (!on && document.fullscreenElement) await document.exitFullscreen()
    if (own.standalone) own = await ask('wireless-quiz-window', { action: 'fullscreen', enabled: on })
    else if (on) await document.documentElement.requestFullscreen()
    changed()
  }

  listen('wireless-quiz-window-state', (state) => {
    own = { ...own, ...state }
    changed()
  })
  ask('wireless-quiz-window', { action: 'read' }).then(
    (state) => {
      own = state
      // A window that opens on the whole screen shows the operations, since there is no question yet that could fill it.
      areControlsOpen = wasFull = state.fullscreen
      changed()
    },
    (error) => console.warn('[quiz] no window:', error),
  )
  document.addEventListener('fullscreenchange', changed)
  hearShell('dashboard-tool-activated', () => {
    isInMainWindow = true
    shellReturned()
    changed()
  })

  return {
    sync,
    isFull,
    areControlsHidden,
    isStandalone: () => own.standalone,
    isCollapsed: () => isCollapsed,
    areFiguresElsewhere: () => isInMainWindow && !isFull(),
    chosen: () => layout,
    choose(next: Layout): void {
      layout = next
      try {
        localStorage.setItem(KEPT, next)
      } catch (error) {
        console.warn('[quiz] layout not kept:', error)
      }
      changed()
    },
    toggleSidebar(): void {
      isCollapsed = !isCollapsed
      changed()
    },
    openControls(on = !areControlsOpen): void {
      areControlsOpen = on
      changed()
    },
    toggleFull: () => fill(!isFull()),
    /** For a teacher's phone: the page alone, whatever its window is. */
    togglePage: () => (document.fullscreenElement ? document.exitFullscreen() : document.documentElement.requestFullscreen()),
    close: () => ask('wireless-quiz-window', { action: 'close' }),
  }
}

function read(): Layout {
  try {
    const kept = localStorage.getItem(KEPT)
    if (LAYOUTS.includes(kept)) return kept as Layout
  } catch (error) {
    console.warn('[quiz] no layout kept:', error)
  }
  return 'single'
}
