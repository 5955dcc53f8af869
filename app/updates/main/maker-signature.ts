import { createHash, createPublicKey, type KeyObject, verify } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { pipeline } from 'node:stream/promises'

/**
 * Tells whether the maker has signed something, by its SHA-512 digest. The key is that of this build, as a PEM text or
 * only its base64 line. A build without one trusts nobody.
 */
export function createMakerSignature(signingKey: string) {
  let key: KeyObject | undefined
  try {
    const bytes = Buffer.from(signingKey.replace(/-----[^-]*-----|\s/g, ''), 'base64')
    if (signingKey) key = createPublicKey({ key: bytes, format: 'der', type: 'spki' })
    if (key && key.asymmetricKeyType !== 'ed25519') throw new Error(`it is for ${key.asymmetricKeyType}`)
  } catch (error) {
    key = undefined
    console.error('[update] desktopRuntime.updateSigningKey is no Ed25519 key:', error)
  }
  return (digest: Uint8Array, signature: string): boolean => !!key && verify(null, digest, key, Buffer.from(signature, 'base64'))
}

export type MakerSignature = ReturnType<typeof createMakerSignature>

export async function sha512FileDigest(path: string): Promise<Buffer> {
  const hash = createHash('sha512')
  await pipeline(createReadStream(path), hash)
  return hash.digest()
}
