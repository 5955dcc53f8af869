import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { type Fields, fields, text } from '../shared/read'
import { readJson, writeJson } from './files'

const PACK_DIR_NAME = 'renderer-packs'
const ACTIVE_FILE = 'active.json'
export const INSTALLED_MARK = 'installed.json'

/** The size and digest that each file of a pack had when it came, by its path in the pack. */
export type PackedFiles = Record<string, { size: number; sha256: string }>
/** How many older packs are kept beside the active one, for a quick way back. */
const KEEP_OLD_PACKS = 1

/** The pack in use, or why the one on disk is not. */
export type RendererPackStart = { active: string | null; invalid?: string; incompatible?: string }

export type RendererPacks = ReturnType<typeof createRendererPacks>

/**
 * Pages can be newer than the installed program: they then come from a pack in the user's folder. The installed ones
 * stay behind it for every page that the pack lacks or that was damaged there, and for all of them when it is older than
 * the program or of another generation.
 */
export function createRendererPacks({
  userDataDir,
  bundledRoot,
  appVersion,
  minimumPackAppVersion,
}: {
  userDataDir: string
  /** The installed program; its pages lie in `renderer`. */
  bundledRoot: string
  appVersion: string
  /** Packs made for an older client than this never load. */
  minimumPackAppVersion: string
}) {
  const packsRoot = join(userDataDir, PACK_DIR_NAME)
  const installedPages = join(bundledRoot, 'renderer')
  let active: { version: string; dir: string; files: Fields; isSound: Map<string, boolean> } | null = null
  /** The packs whose pages may still be on the screen. */
  const shown = new Set<string>()

  function use(version: string) {
    const dir = join(packsRoot, version)
    active = { version, dir, files: fields(fields(readJson(join(dir, INSTALLED_MARK))).files), isSound: new Map() }
    shown.add(version)
  }

  /** Why this client does not show a pack that was made for `madeFor`. */
  function refusal(version: string, madeFor: string): 'incompatible-app-generation' | 'app-too-old' | 'older-than-app' | undefined {
    if (!madeFor || compareVersions(madeFor, minimumPackAppVersion) < 0) return 'incompatible-app-generation'
    if (compareVersions(madeFor, appVersion) > 0) return 'app-too-old'
    return compareVersions(version, appVersion) < 0 ? 'older-than-app' : undefined
  }

  /** Whether a page and all that it needs are undamaged: a power cut may have left a file empty. Each page is looked at once. */
  function isWhole(page: string): boolean {
    if (!active) return false
    const { dir, files, isSound } = active
    const own = `renderer/${page.replace(/\.html$/, '.')}`
    const needed = Object.keys(files).filter((path) => path.startsWith(own) || path.startsWith('assets/'))
    const isAsItCame = (path: string) => {
      const known = isSound.get(path) ?? isSameFile(join(dir, path), fields(files[path]))
      isSound.set(path, known)
      return known
    }
    return isSameFile(join(dir, 'renderer', page)) && needed.every(isAsItCame)
  }

  async function pruneOldPacks() {
    try {
      const old = readdirSync(packsRoot, { withFileTypes: true })
        .filter((entry) => entry.isDirectory() && entry.name !== active?.version)
        .map(({ name }) => name)
        .sort((a, b) => compareVersions(b, a))
      for (const name of old.slice(KEEP_OLD_PACKS)) {
        if (shown.has(name)) continue
        await rm(join(packsRoot, name), { recursive: true, force: true })
        console.log('[renderer-pack] pruned old pack:', name)
      }
    } catch (error) {
      console.warn('[renderer-pack] prune failed:', error)
    }
  }

  return {
    packsRoot,
    refusal,

    /** Reads two small files; call it before any window opens. */
    init(): RendererPackStart {
      active = null
      const version = text(fields(readJson(join(packsRoot, ACTIVE_FILE))).version)
      if (!isSafeVersion(version)) {
        console.log('[renderer-pack] no active pack; using bundled renderer')
        return { active: null }
      }
      const dir = join(packsRoot, version)
      const mark = fields(readJson(join(dir, INSTALLED_MARK)))
      if (mark.version !== version || !existsSync(join(dir, 'renderer'))) {
        console.log('[renderer-pack] active pack invalid, falling back to bundled renderer:', version)
        rmSync(join(packsRoot, ACTIVE_FILE), { force: true })
        return { active: null, invalid: version }
      }
      if (refusal(version, text(mark.minAppVersion))) {
        console.log('[renderer-pack] active pack is not for this program; using bundled renderer:', version)
        return { active: null, incompatible: version }
      }
      use(version)
      console.log('[renderer-pack] active pack:', version)
      return { active: version }
    },

    /** Pages that load from now on come from this pack, which lies whole in its folder. */
    async activate(version: string): Promise<void> {
      writeJson(join(packsRoot, ACTIVE_FILE), { version, activatedAt: new Date().toISOString() })
      use(version)
      await pruneOldPacks()
    },

    /** The file of a page (`banner.html`). */
    resolveFile(name: string): string {
      const page = name.replace(/^\/+/, '')
      return active && isWhole(page) ? join(active.dir, 'renderer', page) : join(installedPages, page)
    },

    /** Where the pages lie that may be on the screen: a window keeps its page when a newer pack comes. */
    pageFolders: () => [installedPages, ...[...shown].map((version) => join(packsRoot, version, 'renderer'))],

    activeInfo: () => (active ? { version: active.version, dir: active.dir } : { version: null, dir: null }),
  }
}

/** Compares versions by the whole number at the start of each part; a part that is missing counts as 0. */
export function compareVersions(a: string, b: string): -1 | 0 | 1 {
  const [left, right] = [a, b].map((version) => (version || '0').split(/[.\-_]/).map((part) => Number.parseInt(part, 10) || 0))
  for (let at = 0; at < Math.max(left?.length ?? 0, right?.length ?? 0); at++) {
    const difference = (left?.[at] ?? 0) - (right?.[at] ?? 0)
    if (difference) return difference < 0 ? -1 : 1
  }
  return 0
}

/** Safe as the name of a folder. */
export const isSafeVersion = (version: string) => /^[a-z\d][\w.-]{0,79}$/i.test(version) && !version.includes('..')

/** Packs that earlier versions put in place say nothing of their files: those only have to be there. */
function isSameFile(path: string, { size, sha256 }: Fields = {}): boolean {
  const found = statSync(path, { throwIfNoEntry: false })
  if (!found?.isFile()) return false
  if (size === undefined) return found.size > 0
  return found.size === size && createHash('sha256').update(readFileSync(path)).digest('hex') === sha256
}
