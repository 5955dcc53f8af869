import type { WelcomeQuoteSettings } from './display-settings'

declare module '../../desktop/shared/channels' {
  interface Requests {
    'get-welcome-quote-settings': () => WelcomeQuoteSettings
  }
}
