import type { Outcome } from '../../desktop/shared/outcome'
import type { WelcomeQuoteSettings } from './display-settings'

declare module '../../desktop/shared/channels' {
  interface Requests {
    'get-welcome-quote-settings': () => WelcomeQuoteSettings
    /** From the settings: only what was changed there. All else stays as it is. */
    'save-welcome-quote-settings': (changes: Partial<WelcomeQuoteSettings>) => Outcome<{ data: WelcomeQuoteSettings }>
  }

  interface Pushes {
    /** To every page, whoever changed them. */
    'welcome-quote-settings-updated': (settings: WelcomeQuoteSettings) => void
  }
}
