import type { Outcome } from '../../desktop/shared/outcome'
import type { WelcomeQuoteSettings } from './display-settings'

declare module '../../desktop/shared/channels' {
  interface Requests {
    /** All display settings, not the quotes alone. */
    'get-welcome-quote-settings': () => WelcomeQuoteSettings
    /** Stores only what was changed in the settings centre. The answer's `wallpaper` tells whether the wallpaper is on the desktop. */
    'save-welcome-quote-settings': (
      changes: Partial<WelcomeQuoteSettings>,
    ) => Outcome<{ data: WelcomeQuoteSettings; wallpaper?: { ok: boolean; attaching: boolean } }>
  }

  interface Pushes {
    /** Tells every page of changed settings, whoever changed them. */
    'welcome-quote-settings-updated': (settings: WelcomeQuoteSettings) => void
  }
}
