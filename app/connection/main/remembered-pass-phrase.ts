import type { ProtectedText } from '../../desktop/main/protected-text'
import type { Settings } from '../../desktop/main/settings'
import { firstText, isFields, text } from '../../desktop/shared/read'
import type { SchoolServer } from './server-config'

const KEY = 'login.passPhrase'

/**
 * The pass phrase that this PC keeps for the next login. Whoever has it can log in as the class anywhere, so no page gets
 * it, and no server but those that it was typed for.
 */
export function createRememberedPassPhrase({
  settings,
  protectedText,
  server,
}: {
  settings: Pick<Settings, 'getSync' | 'setSync' | 'unsetSync'>
  protectedText: ProtectedText
  server: Pick<SchoolServer, 'loginPlace' | 'mayUseLoginOf'>
}) {
  const keep = (passPhrase: string) => settings.setSync(KEY, { text: protectedText.protect(passPhrase), madeAt: server.loginPlace })
  return {
    /** The kept pass phrase; empty if there is none. */
    read(): string {
      const stored = settings.getSync(KEY)
      if (!isFields(stored)) {
        // Earlier versions kept only the text. It belongs to the servers that the client uses when it is first read.
        const passPhrase = protectedText.unprotect(text(stored)) ?? ''
        try {
          if (passPhrase) keep(passPhrase)
        } catch (error) {
          // A full disk must not cost the class its login.
          console.warn('[login] the pass phrase does not say yet where it was typed:', error)
        }
        return passPhrase
      }
      return server.mayUseLoginOf(stored.madeAt) ? (protectedText.unprotect(firstText(stored, 'text')) ?? '') : ''
    },
    keep,
    forget: () => settings.unsetSync(KEY),
  }
}

export type RememberedPassPhrase = ReturnType<typeof createRememberedPassPhrase>
