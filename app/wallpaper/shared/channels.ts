import type { WelcomeQuoteSettings } from './display-settings'

export type Requests = {
  'get-welcome-quote-settings': () => WelcomeQuoteSettings
}
