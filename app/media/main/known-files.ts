import { basename, dirname, relative } from 'node:path'
import { safeFileName, splitFileName } from '../shared/file-name'

/** The files that came from the school. Pages may have these opened, and nothing else of this PC. */
export function createKnownFiles({ platform, folders }: { platform: NodeJS.Platform; folders: () => readonly string[] }) {
  const saved = new Set<string>()
  let namesSent = (): readonly string[] => []

  return {
    /** A file that has come in this run, wherever somebody wanted it. */
    note: (path: string) => void saved.add(path),
    /** Earlier ones are known by the names in the class's messages, where files are kept. */
    sentAs: (names: () => readonly string[]) => void (namesSent = names),
    includes(path: string): boolean {
      if (saved.has(path)) return true
      if (!folders().some((folder) => relative(folder, dirname(path)) === '')) return false
      const name = basename(path)
      const { stem, extension } = splitFileName(name)
      const known = [name, stem.replace(/ \(\d+\)$/, '') + extension]
      return namesSent().some((sent) => known.includes(safeFileName(sent, platform)))
    },
  }
}

export type KnownFiles = ReturnType<typeof createKnownFiles>
