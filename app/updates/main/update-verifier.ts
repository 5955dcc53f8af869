import { rmSync, statSync } from 'node:fs'
import { basename } from 'node:path'
import type { Connection } from '../../connection/main/connection'
import { isAccepted } from '../../connection/shared/envelope'
import { type MakerSignature, sha512FileDigest } from './maker-signature'

const SIGNATURE_FETCH_TIMEOUT_MS = 15_000
const MAX_SIGNATURE_LENGTH = 4096

/** `digest` is that of the installer which passed. */
export type Verification = { ok: true; digest: Buffer } | { ok: false; reason: string }

/** Beside each installer in the feed lies the maker's signature of it. Never rejects. */
export const createUpdateVerifier =
  ({ http, isSigned }: { http: Connection['http']; isSigned: MakerSignature }) =>
  async ({ downloadedFile, feedUrl }: { downloadedFile: string; feedUrl: string }): Promise<Verification> => {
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
      if (isSigned(digest, signature)) return { ok: true, digest }
      return { ok: false, reason: '更新包签名校验失败,安装包可能被篡改,已拒绝安装' }
    } catch (error) {
      return { ok: false, reason: `更新校验异常:${(error as Error).message}` }
    }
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
  if (!/^[a-z\d+/=\s]+$/i.test(signature)) throw new Error('签名文件内容无效')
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
