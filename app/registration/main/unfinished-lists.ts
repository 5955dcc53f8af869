import { join } from 'node:path'
import type { Connection } from '../../connection/main/connection'
import { type BackgroundFile, createBackgroundFile } from '../../desktop/main/background-file'
import { createClassFiles } from '../../desktop/main/class-files'
import { pause } from '../../desktop/main/clock'
import type { Core } from '../../desktop/main/core'
import { readJson } from '../../desktop/main/files'
import { fields, list, number, text } from '../../desktop/shared/read'

/** A disk that takes longer keeps no teacher waiting. */
const LONGEST_WRITE_MS = 2000

/** A list on its way to the school. */
export interface UnfinishedList {
  /** What is registered: `考勤`. */
  what: string
  stored: number
  /** Names of those whom the school does not have yet. */
  left: string[]
}

interface Kept {
  /** Lists that were still under way when the client last ended. */
  cutOff: UnfinishedList[]
  underWay: Set<UnfinishedList>
  file: BackgroundFile
}

/** Keeps whom the school does not have yet, for a power cut in the middle of a list. */
export function createUnfinishedLists(
  { userData, clock }: Pick<Core, 'userData' | 'clock'>,
  { connection }: { connection: Pick<Connection, 'classId' | 'storageKey'> },
) {
  const files = createClassFiles({
    folder: join(userData, 'registrations'),
    connection,
    open(path): Kept {
      const kept: Kept = {
        cutOff: list(fields(readJson(path)).lists)
          .map(readList)
          .filter(({ left }) => left.length > 0),
        underWay: new Set(),
        file: createBackgroundFile(path, () => JSON.stringify({ lists: [...kept.cutOff, ...kept.underWay] })),
      }
      return kept
    },
  })

  return {
    /** The lists of this class that were cut off by a power cut. They are returned once. */
    takeCutOff(): UnfinishedList[] {
      const own = files.own()
      if (!own?.cutOff.length) return []
      const { cutOff } = own
      own.cutOff = []
      void own.file.save()
      return cutOff
    },

    /**
     * Call before these pupils are registered, and `end` afterwards. Settles once the list outlasts a power cut, or the disk has
     * refused it: the school may have some of them a moment later.
     */
    async begin(what: string, names: readonly string[]) {
      const own = files.own()
      const unfinished: UnfinishedList = { what, stored: 0, left: [...names] }
      own?.underWay.add(unfinished)
      if (own) await Promise.race([own.file.save(), pause(clock, LONGEST_WRITE_MS)])
      return {
        stored(name: string): void {
          unfinished.stored += 1
          unfinished.left.splice(unfinished.left.indexOf(name), 1)
          void own?.file.save()
        },
        end(): void {
          own?.underWay.delete(unfinished)
          void own?.file.save()
        },
      }
    },
    /** Call at quitting. */
    close: files.close,
  }
}

function readList(stored: unknown): UnfinishedList {
  const { what, stored: count, left } = fields(stored)
  return { what: text(what), stored: number(count) || 0, left: list(left).map(text) }
}
