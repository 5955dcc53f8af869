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
 * The grading page lies over the main window's own, in the place of its tools. This tells where that is, and has it make
 * room for whatever else people have to see or press there.
 */
export function startPaperGradingPlace({
  hear,
  tell,
}: {
  hear: (name: 'paper-grading-embed-request', hear: FromTools['paper-grading-embed-request']) => void
  tell: (state: PaperGradingHostState) => void
}) {
  const frame = element('tool-iframe')
  /** What may come to lie over the tools, but for dialogs, which want the whole window. */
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

  /** At most once for each picture that is drawn. */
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
    /** The main window turns to the grading, or to something else. */
    show(isGrading: boolean): void {
      const isAgain = isGrading && isShown
      isShown = isGrading
      // Chosen once more, it comes back from a window of its own.
      update(isAgain)
    },
  }
}
