import { existsSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { fields, text } from '../shared/read'
import { readJson } from './files'

const PACK_DIR_NAME = 'renderer-packs'
const ACTIVE_FILE = 'active.json'
const INSTALLED_MARK = 'installed.json'

/** The pack in use, or why the one on disk is not. */
export type RendererPackStart = { active: string | null; invalid?: string; incompatible?: string }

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
  let active: { version: string; dir: string } | null = null

  return {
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
      const madeFor = text(mark.minAppVersion)
      if (!madeFor || compareVersions(madeFor, minimumPackAppVersion) < 0 || compareVersions(madeFor, appVersion) > 0) {
        console.log('[renderer-pack] active pack targets another app generation; using bundled renderer:', version)
        return { active: null, incompatible: version }
      }
      active = { version, dir }
      console.log('[renderer-pack] active pack:', version)
      return { active: version }
    },

    /** The file of a page (`banner.html`). */
    resolveFile(name: string): string {
      const page = name.replace(/^\/+/, '')
      const packed = active && join(active.dir, 'renderer', page)
      return packed && isFile(packed) ? packed : join(bundledRoot, 'renderer', page)
    },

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
