import type { FromTools } from '../../dashboard/shared/tool-messages'
import { ask, listen } from '../../page-kit/channels'
import { element } from '../../page-kit/element'
import type { HostArea, PaperGradingHostState } from '../shared/channels'
import { roomBeside } from '../shared/host-area'

const areaOf = (shown: Element): HostArea => {
  const { x, y, width, height } = shown.getBoundingClientRect()
  return { x, y, width, height }
}

/**
 * The grading page lies over the main window's own page, in the place of its tools. This tells the main process where that place
 * is, and keeps free whatever else people have to see or press there.
 */
export function startPaperGradingPlace({
  hear,
  tell,
}: {
  hear: (name: 'paper-grading-embed-request', hear: FromTools['paper-grading-embed-request']) => void
  tell: (state: PaperGradingHostState) => void
}) {
  const frame = element('tool-iframe')
  /** The cards that may come to lie over the tools. Dialogs are not among them, since they want the whole window. */
  const cards = [...(frame.parentElement?.querySelectorAll('.card') ?? [])]
  let isShown = false
  let isActive = false
  let isForced = false
  let isWaiting = false

  function room(): HostArea | null {
    if (document.querySelector('dialog[open]')) return null
    const covers = cards.map(areaOf).filter(({ width, height }) => width > 0 && height > 0)
    return roomBeside(areaOf(frame), covers)
  }

  /** Tells the main process where the grading page belongs, at most once for each frame that is drawn. */
  function update(force = false): void {
    if (!isShown && !isActive && !force) return
    isForced ||= force
    if (isWaiting) return
    isWaiting = true
    requestAnimationFrame(() => {
      isWaiting = false
      const action = isShown !== isActive || isForced ? (isShown ? 'activate' : 'hide') : 'bounds'
      isActive = isShown
      isForced = false
      ask('paper-grading-host', { action, bounds: room() }).catch((error) => console.error('[papers]', error))
    })
  }

  const followSize = new ResizeObserver(() => update())
  for (const sized of [frame, ...cards]) followSize.observe(sized)
  new MutationObserver(() => update()).observe(document.body, { subtree: true, attributeFilter: ['open', 'hidden'] })
  hear('paper-grading-embed-request', () => update(true))
  listen('paper-grading-host-status', tell)
  return {
    /** Call when the main window turns to the grading page, or to something else. */
    show(isGrading: boolean): void {
      const isAgain = isGrading && isShown
      isShown = isGrading
      // When the grading page is chosen once more, it comes back from a window of its own.
      update(isAgain)
    },
  }
}
