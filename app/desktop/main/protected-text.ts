import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { SafeStorage } from 'electron'
import { writeWhole } from './files'

/** Short secrets at rest, readable only by the user's own account on this PC. */
export interface ProtectedText {
  /** Makes one text of a secret, which `unprotect` can tell from a plain one. */
  protect(plain: string): string
  /**
   * A plain text comes back as it is; one that cannot be read (another user, another PC) is undefined. Asked before the
   * platform is ready it throws: whoever took the secret for lost would forget it.
   */
  unprotect(stored: string): string | undefined
}

const BY_SYSTEM = 'protected:system:'
const BY_KEY_FILE = 'protected:file:'
const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16

/**
 * The system's own protection where there is one, which opens when the platform is ready.
 * Elsewhere a random key in a file that only the user may read: that keeps secrets out of copies and backups of the
 * other files, though not from a program that runs as the user.
 */
export function createProtectedText({
  isReady,
  safeStorage,
  keyFile,
}: {
  isReady: () => boolean
  safeStorage: Pick<SafeStorage, 'isEncryptionAvailable' | 'encryptString' | 'decryptString'>
  keyFile: string
}): ProtectedText {
  function readKey(): Buffer | undefined {
    try {
      const key = readFileSync(keyFile)
      return key.length === KEY_BYTES ? key : undefined
    } catch {
      return undefined
    }
  }

  function createKey(): Buffer {
    const key = randomBytes(KEY_BYTES)
    writeWhole(keyFile, key, 0o600)
    return key
  }

  return {
    protect(plain) {
      if (safeStorage.isEncryptionAvailable()) return BY_SYSTEM + safeStorage.encryptString(plain).toString('base64')
      const nonce = randomBytes(NONCE_BYTES)
      const cipher = createCipheriv('aes-256-gcm', readKey() ?? createKey(), nonce)
      const secret = Buffer.concat([cipher.update(plain, 'utf8'), cipher.final()])
      return BY_KEY_FILE + Buffer.concat([nonce, cipher.getAuthTag(), secret]).toString('base64')
    },
    unprotect(stored) {
      if (stored.startsWith(BY_SYSTEM) && !isReady()) throw new Error('the platform is not ready to open secrets')
      try {
        if (stored.startsWith(BY_SYSTEM)) return safeStorage.decryptString(Buffer.from(stored.slice(BY_SYSTEM.length), 'base64'))
        if (!stored.startsWith(BY_KEY_FILE)) return stored
        const key = readKey()
        if (!key) return undefined
        const bytes = Buffer.from(stored.slice(BY_KEY_FILE.length), 'base64')
        const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, NONCE_BYTES), { authTagLength: TAG_BYTES })
        decipher.setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES))
        return decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES), undefined, 'utf8') + decipher.final('utf8')
      } catch {
        return undefined
      }
    },
  }
}
