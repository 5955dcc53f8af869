import { rmSync, statSync } from 'node:fs'
import { basename } from 'node:path'
import type { Connection } from '../../connection/main/connection'
import { isAccepted } from '../../connection/shared/envelope'
import { compareVersions } from '../../desktop/main/renderer-pack'
import { refuse } from '../../desktop/shared/outcome'
import { type MakerSignature, sha512FileDigest } from './maker-signature'
import { readProgramVersion } from './program-version'

const SIGNATURE_FETCH_TIMEOUT_MS = 15_000
const MAX_SIGNATURE_LENGTH = 4096

/** An installer, and what the feed says of it. */
export interface Offered {
  downloadedFile: string
  feedUrl: string
  version: string
}

/** `digest` is that of the installer which passed. */
export type Verification = { ok: true; digest: Buffer } | { ok: false; reason: string }

/** Tests an installer by the maker's signature, which lies beside it in the feed. Never rejects. */
export const createUpdateVerifier =
  ({ http, isSigned }: { http: Connection['http']; isSigned: MakerSignature }) =>
  async ({ downloadedFile, feedUrl, version }: Offered): Promise<Verification> => {
    if (!downloadedFile || !statSync(downloadedFile, { throwIfNoEntry: false })?.isFile())
      return { ok: false, reason: '找不到已下载的更新文件' }
    const url = `${feedUrl.replace(/\/+$/, '')}/${encodeURIComponent(basename(downloadedFile))}.sig`
    try {
      const signature = await fetchSignature(http, url).catch((error: Error) => error)
      if (signature instanceof Error) {
        const reason = `获取更新签名失败(${signature.message}),已拒绝安装。请确认发布时已运行 sign-update 并上传 .sig 文件`
        return { ok: false, reason }
      }
      const digest = await sha512FileDigest(downloadedFile)
      if (!isSigned(digest, signature)) return { ok: false, reason: '更新包签名校验失败,安装包可能被篡改,已拒绝安装' }
      // An old installer has a right signature, too, and could be passed off as a new one.
      const own = await readProgramVersion(downloadedFile)
      if (own && !isSameRelease(own, version)) return { ok: false, reason: `安装包是 ${own} 版，不是 ${version} 版，已拒绝安装` }
      return { ok: true, digest }
    } catch (error) {
      return { ok: false, reason: `更新校验异常:${(error as Error).message}` }
    }
  }

/** Windows has four numbers for a version, the last of which counts builds. */
function isSameRelease(one: string, other: string): boolean {
  const release = (version: string) => version.split(/[.-]/, 3).join('.')
  return compareVersions(release(one), release(other)) === 0
}

async function fetchSignature(http: Connection['http'], url: string): Promise<string> {
  const { status, body } = await http({
    url,
    read: 'text',
    timeoutMs: SIGNATURE_FETCH_TIMEOUT_MS,
    maxBytes: MAX_SIGNATURE_LENGTH,
    headers: { 'Cache-Control': 'no-cache' },
  })
  if (!isAccepted(status)) throw new Error(`HTTP ${status}`)
  const signature = String(body).trim()
  if (!/^[a-z\d+/=\s]+$/i.test(signature)) refuse('签名文件内容无效')
  return signature.replace(/\s/g, '')
}

export function removeFileQuietly(path: string): boolean {
  try {
    rmSync(path, { force: true })
    return true
  } catch (error) {
    console.error('[update-verifier] remove file failed:', error)
    return false
  }
}
