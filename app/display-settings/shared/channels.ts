import type { Outcome } from '../../desktop/shared/outcome'
import type { WelcomeQuoteSettings } from './display-settings'

declare module '../../desktop/shared/channels' {
  interface Requests {
    /** All display settings, not the quotes alone. */
    'get-welcome-quote-settings': () => WelcomeQuoteSettings
    /** From the settings: only what was changed there. All else stays as it is. `wallpaper` tells whether it is on the desktop. */
    'save-welcome-quote-settings': (
      changes: Partial<WelcomeQuoteSettings>,
    ) => Outcome<{ data: WelcomeQuoteSettings; wallpaper?: { ok: boolean; attaching: boolean } }>
  }

  interface Pushes {
    /** To every page, whoever changed them. */
    'welcome-quote-settings-updated': (settings: WelcomeQuoteSettings) => void
  }
}
