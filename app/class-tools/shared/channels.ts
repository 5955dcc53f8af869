import type { TrayRandomCallRoster } from './random-call-roster'

/** A finger or mouse that moves the popup, in pixels of the screen. */
export type TrayRandomCallDrag = { phase: 'start' | 'move'; screenX: number; screenY: number } | { phase: 'end' | 'cancel' }

/** All that the popup's page can do outside of itself. */
export type TrayRandomCallBridge = {
  /** Hears the class once, after the page has loaded. */
  onRoster(callback: (roster: TrayRandomCallRoster) => void): void
  drag(payload: TrayRandomCallDrag): void
}

declare module '../../desktop/shared/channels' {
  interface Messages {
    'tray-random-call-drag': (drag: TrayRandomCallDrag) => void
  }

  interface Pushes {
    'tray-random-call-roster': (roster: TrayRandomCallRoster) => void
  }
}
