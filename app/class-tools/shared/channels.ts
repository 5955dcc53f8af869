import type { PointerDrag } from '../../desktop/shared/pointer-drag'
import type { TrayRandomCallRoster } from './random-call-roster'

/** All that the popup's page can do outside of itself. */
export type TrayRandomCallBridge = {
  /** Hears the class once, after the page has loaded. */
  onRoster(callback: (roster: TrayRandomCallRoster) => void): void
  drag(payload: PointerDrag): void
}

declare module '../../desktop/shared/channels' {
  interface Messages {
    'tray-random-call-drag': (drag: PointerDrag) => void
  }

  interface Pushes {
    'tray-random-call-roster': (roster: TrayRandomCallRoster) => void
  }
}
