import type { Connection } from '../../connection/main/connection'
import { bearer, isAccepted } from '../../connection/shared/envelope'
import { OWN_PICTURE } from '../../desktop/shared/markup'
import { imageFormat } from '../../desktop/shared/pictures'

const PATIENCE_MS = 8000
const MOST_BYTES = 2 * 2 ** 20

export interface FetchedPicture {
  bytes: Uint8Array
  /** The same as a data URL. */
  url: string
}

export type FetchPicture = (place: string) => Promise<FetchedPicture | undefined>

/**
 * Fetches a picture of a question, from an address or from a data URL. The login is sent only to the school's own server. Undefined
 * if the picture cannot be had, or is no picture.
 */
export function createPictureFetcher({
  http,
  server,
  currentAddress,
  readAuthData,
}: Pick<Connection, 'http' | 'server' | 'currentAddress' | 'readAuthData'>): FetchPicture {
  return async (place) => {
    const own = OWN_PICTURE.exec(place)
    if (own) return { bytes: Buffer.from(own[1] ?? '', 'base64'), url: place }
    const address = addressOf(place, server.getDesktopServerBaseUrl())
    if (!address) return undefined
    const url = new URL(currentAddress(address))
    const auth = readAuthData()
    const isOwn = url.origin === new URL(server.getDesktopServerBaseUrl()).origin
    const headers = isOwn ? server.getDesktopClientRequestHeaders(auth, bearer(auth)) : {}
    try {
      const reply = await http({ url: url.href, headers, read: 'bytes', timeoutMs: PATIENCE_MS, maxBytes: MOST_BYTES, noRedirects: true })
      if (!isAccepted(reply.status)) throw new Error(`HTTP ${reply.status}`)
      const bytes = reply.body as Buffer
      const format = imageFormat(bytes)
      if (!format.success || format.format === 'bmp') throw new Error('no picture')
      return { bytes, url: `data:image/${format.format};base64,${bytes.toString('base64')}` }
    } catch (error) {
      console.warn('[questions] picture not loaded:', url.pathname, (error as Error).message)
      return undefined
    }
  }
}

function addressOf(place: string, server: string): string {
  try {
    const address = new URL(place, `${server}/`)
    return /^https?:$/.test(address.protocol) && !address.username && !address.password ? address.href : ''
  } catch {
    return ''
  }
}
