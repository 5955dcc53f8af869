import type { BrowserWindow } from 'electron'
import type { ConfirmationWindowLayout } from '../../desktop/main/confirmation-layout'
import type { Core } from '../../desktop/main/core'
import type { ConfirmationTask } from '../shared/confirmation'
import { isCovered } from './covered'
import type { Popup, PopupRules } from './rules'

/** A page that has not drawn anything after this time will not come any more. */
const LONGEST_START_MS = 30_000

export interface PopupPlace {
  layout: Omit<ConfirmationWindowLayout, 'makeRoom'>
}

/** The window in which a class is asked, one at a time for each kind of question. */
export function createPopupWindow<Task extends ConfirmationTask, Kept>(
  { clock, openPage, stage, layers, isQuiting }: Pick<Core, 'clock' | 'openPage' | 'stage' | 'layers' | 'isQuiting'>,
  { layout }: PopupPlace,
  { rules, closed }: { rules: PopupRules<Task, Kept>; closed: (popup: Popup<Task, Kept>) => void },
) {
  type OwnPopup = Popup<Task, Kept>
  let popup: OwnPopup | undefined

  const isUp = ({ window }: OwnPopup) => !window.isDestroyed() && window.isVisible() && !window.isMinimized()

  function close(): void {
    const gone = popup
    popup = undefined
    if (gone && !gone.window.isDestroyed()) gone.window.destroy()
  }

  function show(window: BrowserWindow): void {
    if (window.isMinimized()) window.restore()
    layout.show(window)
    window.focus()
  }

  stage.report(() => (popup && isUp(popup) ? [{ kind: 'confirmation', origin: 'local', state: 'shown', givesWay: popup.isDone }] : []))

  return {
    now: () => popup,
    isUp,
    show,
    close,

    open({ task, record }: Pick<OwnPopup, 'task' | 'record'>): void {
      close()
      const window = openPage({
        page: rules.page,
        bridge: rules.page,
        uninvited: true,
        options: {
          show: false,
          frame: false,
          alwaysOnTop: true,
          webPreferences: { backgroundThrottling: false },
          ...rules.windowOptions(task),
        },
      })
      const opened: OwnPopup = { task, record, window, isShown: false, isCovered: false, isSubmitting: false, isDone: false }
      popup = opened
      layout.register(rules.kind, window)
      window.on('close', (event) => {
        if (popup === opened && !isQuiting() && rules.holds?.(opened)) event.preventDefault()
      })
      window.once('closed', () => {
        if (popup !== opened) return
        popup = undefined
        closed(opened)
      })
      clock.after(LONGEST_START_MS, () => {
        if (popup !== opened || opened.isShown) return
        console.error(`[${rules.kind}] the popup's page has not come; it is tried again`)
        close()
      })
    },

    /**
     * Notes whether people can see the popup, and brings it to the front when they can see it again. Slides and whiteboards that
     * somebody touches would cover it; while somebody types in it, only the keyboard on the screen lies above it. A film that has come
     * over the question lets it through once it has had its time.
     */
    look(shown: OwnPopup): void {
      if (!shown.window.isFocused()) layers.holdUp(shown.window)
      if (!shown.isDone && isUp(shown) && layers.seenAbove(shown.window).some(layers.givesWay)) shown.window.moveTop()
      const was = shown.isCovered
      shown.isCovered = !isUp(shown) || isCovered(shown.window, layers.seenAbove(shown.window))
      if (was && !shown.isCovered) shown.window.moveTop()
    },
  }
}
