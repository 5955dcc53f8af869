import { randomBytes, scryptSync, timingSafeEqual } from 'node:crypto'
import { CODE_LENGTH } from '../../desktop/shared/code-length'
import { text } from '../../desktop/shared/read'

/** What counts of a code, however a teacher writes it: six digits at most. */
export const normalizeAppLockCode = (value: unknown): string => text(value).replace(/\D/g, '').slice(0, CODE_LENGTH)

export interface CodeDigest {
  unlockCodeHash: string
  unlockCodeSalt: string
}

export const NO_CODE: CodeDigest = { unlockCodeHash: '', unlockCodeSalt: '' }

const LENGTH = 32

/** Slow on purpose: there are only a million codes to try. */
const digest = (code: string, salt: string) => scryptSync(code, Buffer.from(salt, 'hex'), LENGTH)

export function digestCode(code: string): CodeDigest {
  if (!code) return NO_CODE
  const unlockCodeSalt = randomBytes(16).toString('hex')
  return { unlockCodeHash: digest(code, unlockCodeSalt).toString('hex'), unlockCodeSalt }
}

export function opens(code: string, { unlockCodeHash, unlockCodeSalt }: CodeDigest): boolean {
  const kept = Buffer.from(unlockCodeHash, 'hex')
  return kept.length === LENGTH && timingSafeEqual(kept, digest(code, unlockCodeSalt))
}
