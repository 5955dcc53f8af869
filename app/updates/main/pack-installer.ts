import { createHash } from 'node:crypto'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative, resolve } from 'node:path'
import { promisify } from 'node:util'
import { gunzip } from 'node:zlib'
import type { Connection } from '../../connection/main/connection'
import { isAccepted } from '../../connection/shared/envelope'
import { renameWhenFree, syncFile, syncFolder } from '../../desktop/main/files'
import { compareVersions, INSTALLED_MARK, isSafeVersion, type PackedFiles, type RendererPacks } from '../../desktop/main/renderer-pack'
import { refuse } from '../../desktop/shared/outcome'
import { fields, text } from '../../desktop/shared/read'
import type { RendererPackCheckResult } from '../shared/channels'
import type { MakerSignature } from './maker-signature'

const PACK_FORMAT = 1
const MAX_PACK_BYTES = 100 * 2 ** 20
const MAX_UNPACKED_BYTES = 250 * 2 ** 20
const MAX_TEXT_BYTES = 64 * 2 ** 10
const DOWNLOAD_TIMEOUT_MS = 120_000
const TEXT_TIMEOUT_MS = 30_000
/** How long an antivirus program may hold the new pages. It may take its time, since nobody waits for them. */
const LONGEST_HOLD_MS = 10_000
/** Pages and what they show; nothing else of the program comes by a pack. */
const SAFE_ENTRY_RE = /^(renderer|assets)\/[^\0]+$/

const unzip = promisify(gunzip)

/** Fetches the newest page pack, and puts it in place once the maker's signature has proved it. */
export function createPackInstaller({
  http,
  feedUrl,
  packs,
  isSigned,
}: {
  http: Connection['http']
  /** Where the school offers updates now, with a slash at its end. */
  feedUrl: () => string
  packs: Pick<RendererPacks, 'packsRoot' | 'refusal' | 'activeInfo' | 'activate'>
  isSigned: MakerSignature
}) {
  let installInFlight = false

  async function fetchFile(url: string, how: Omit<Parameters<typeof http>[0], 'url'>): Promise<unknown> {
    const { status, body } = await http({ ...how, url, headers: { 'Cache-Control': 'no-cache' } })
    if (!isAccepted(status)) throw new Error(`HTTP ${status}: ${url}`)
    return body
  }
  const fetchText = async (url: string) =>
    String(await fetchFile(url, { read: 'text', timeoutMs: TEXT_TIMEOUT_MS, maxBytes: MAX_TEXT_BYTES })).trim()

  function refuse(skipped: string, beside: Partial<RendererPackCheckResult> = {}): RendererPackCheckResult {
    return { installed: false, skipped, ...beside }
  }
  function refuseGeneration(version: string, minAppVersion: string): RendererPackCheckResult | undefined {
    const skipped = packs.refusal(version, minAppVersion)
    return skipped && refuse(skipped, skipped === 'app-too-old' ? { required: minAppVersion } : {})
  }

  async function install(force: boolean): Promise<RendererPackCheckResult> {
    const base = `${feedUrl()}renderer-packs`
    const latest = fields(JSON.parse(await fetchText(`${base}/latest.json`)))
    const version = text(latest.version)
    const file = `renderer-pack-${version}.xpack`
    if (!isSafeVersion(version) || latest.file !== file) return refuse('bad-latest-json')
    const active = packs.activeInfo().version
    const generation = refuseGeneration(version, text(latest.minAppVersion))
    if (generation?.skipped === 'incompatible-app-generation') return generation
    if (!force && active && compareVersions(version, active) <= 0) return refuse('up-to-date', { version: active })
    if (generation) return generation

    const url = `${base}/${encodeURIComponent(file)}`
    const packed = (await fetchFile(url, { read: 'bytes', timeoutMs: DOWNLOAD_TIMEOUT_MS, maxBytes: MAX_PACK_BYTES })) as Buffer
    const digest = createHash('sha512').update(packed).digest()
    if (latest.sha512 !== undefined && text(latest.sha512).toLowerCase() !== digest.toString('hex')) return refuse('checksum-invalid')
    if (!isSigned(digest, await fetchText(`${url}.sig`))) return refuse('signature-invalid')

    const pack = fields(JSON.parse((await unzip(packed, { maxOutputLength: MAX_UNPACKED_BYTES })).toString('utf8')))
    if (pack.format !== PACK_FORMAT) return refuse('unsupported-format', { format: pack.format })
    // The version is signed too, so that an older pack cannot pass for a new one.
    if (text(pack.version) !== version) return refuse('version-mismatch')
    const minAppVersion = text(pack.minAppVersion)
    const refused = refuseGeneration(version, minAppVersion)
    if (refused) return refused

    await putInPlace(version, minAppVersion, fields(pack.files))
    await packs.activate(version)
    console.log('[renderer-pack] installed pack:', version)
    return { installed: true, version }
  }

  /** Writes a pack to the disk, under another name until it is whole. */
  async function putInPlace(version: string, minAppVersion: string, content: object) {
    const folder = join(packs.packsRoot, version)
    const temporary = `${folder}.tmp-${process.pid}-${Math.floor(Math.random() * 1e6)}`
    try {
      const files = await extractPack(content, temporary)
      const mark = { version, fileCount: Object.keys(files).length, minAppVersion, installedAt: new Date().toISOString(), files }
      await writeSynced(join(temporary, INSTALLED_MARK), JSON.stringify(mark))
      await rm(folder, { recursive: true, force: true, maxRetries: 10 })
      await renameWhenFree(temporary, folder, LONGEST_HOLD_MS)
      syncFolder(packs.packsRoot)
    } catch (error) {
      await rm(temporary, { recursive: true, force: true })
      throw error
    }
  }

  return async ({ force = false } = {}): Promise<RendererPackCheckResult> => {
    if (installInFlight) return refuse('in-flight')
    installInFlight = true
    try {
      return await install(force)
    } finally {
      installInFlight = false
    }
  }
}

/** Writes the files of a pack, so that they outlast a power cut. Returns the size and the digest of each. */
export async function extractPack(files: object, folder: string): Promise<PackedFiles> {
  const entries = Object.entries(files)
  if (!entries.length) refuse('界面包为空')
  await mkdir(folder, { recursive: true })
  const written: PackedFiles = {}
  for (const [path, content] of entries) {
    if (!isSafeEntryPath(path)) refuse(`非法路径: ${path}`)
    const target = resolve(folder, path)
    const within = relative(folder, target)
    if (within.startsWith('..') || isAbsolute(within)) refuse(`路径越界: ${path}`)
    await mkdir(dirname(target), { recursive: true })
    const bytes = Buffer.from(String(content), 'base64')
    await writeSynced(target, bytes)
    written[path] = { size: bytes.length, sha256: createHash('sha256').update(bytes).digest('hex') }
  }
  return written
}

async function writeSynced(path: string, content: string | Uint8Array): Promise<void> {
  await writeFile(path, content)
  await syncFile(path)
}

export const isSafeEntryPath = (path: string) => SAFE_ENTRY_RE.test(path) && !path.includes('..') && !path.includes('\\')
