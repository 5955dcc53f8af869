import { existsSync, readdirSync, rmSync, statSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { fields, text } from '../shared/read'
import { readJson, writeJson } from './files'

const PACK_DIR_NAME = 'renderer-packs'
const ACTIVE_FILE = 'active.json'
export const INSTALLED_MARK = 'installed.json'
/** For a quick way back, beside the active one. */
const KEEP_OLD_PACKS = 1

/** The pack in use, or why the one on disk is not. */
export type RendererPackStart = { active: string | null; invalid?: string; incompatible?: string }

export type RendererPacks = ReturnType<typeof createRendererPacks>

/**
 * Pages can be newer than the installed program: they then come from a pack in the user's folder. The installed ones
 * stay behind it for every page that the pack lacks, and for all of them when it is damaged or of another generation.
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
  let active: { version: string; dir: string } | null = null
  /** The packs whose pages may still be on the screen. */
  const shown = new Set<string>()

  function use(version: string) {
    active = { version, dir: join(packsRoot, version) }
    shown.add(version)
  }

  /** Why this client cannot show a pack that was made for `madeFor`. */
  function refusal(madeFor: string): 'incompatible-app-generation' | 'app-too-old' | undefined {
    if (!madeFor || compareVersions(madeFor, minimumPackAppVersion) < 0) return 'incompatible-app-generation'
    return compareVersions(madeFor, appVersion) > 0 ? 'app-too-old' : undefined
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
      if (refusal(text(mark.minAppVersion))) {
        console.log('[renderer-pack] active pack targets another app generation; using bundled renderer:', version)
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
      const packed = active && join(active.dir, 'renderer', page)
      return packed && isFile(packed) ? packed : join(installedPages, page)
    },

    /** Where the pages lie that may be on the screen: a window keeps its page when a newer pack comes. */
    pageFolders: () => [installedPages, ...[...shown].map((version) => join(packsRoot, version, 'renderer'))],

    activeInfo: () => active ?? { version: null, dir: null },
  }
}

/** By the whole number at the start of each part; a part that is missing counts as 0. */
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

const isFile = (path: string) => statSync(path, { throwIfNoEntry: false })?.isFile() ?? false
