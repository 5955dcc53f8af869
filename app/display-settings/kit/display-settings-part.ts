import { ask, listen } from '../../page-kit/channels'
import { normalizeWelcomeQuoteSettings, type WelcomeQuoteSettings } from '../shared/display-settings'

/** Some fields of the display settings, as a panel of the settings centre reads, follows and saves them. */
export function displaySettingsPart<Key extends keyof WelcomeQuoteSettings>(...keys: readonly Key[]) {
  type Part = Pick<WelcomeQuoteSettings, Key>
  const part = (settings: WelcomeQuoteSettings) => Object.fromEntries(keys.map((key) => [key, settings[key]])) as Part
  return {
    defaults: part(normalizeWelcomeQuoteSettings()),
    load: async () => part(await ask('get-welcome-quote-settings')),
    follow: (take: (changes: Part) => void) => void listen('welcome-quote-settings-updated', (settings) => take(part(settings))),
    async save(edited: Partial<Part>) {
      const outcome = await ask('save-welcome-quote-settings', edited)
      return outcome.success ? { ...outcome, stored: part(outcome.data) } : outcome
    },
  }
}
