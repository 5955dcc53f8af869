import type { FetchPicture } from './school-pictures'

const AT_ONCE = 4
/** How long all kept pictures may be together, as data URLs. */
const MOST_CHARACTERS = 24 * 2 ** 20

/**
 * The pictures of the questions on view and of the next ones. They are fetched when they are wanted, a few at a time, and kept until
 * they are dropped.
 */
export function createQuestionPictures({ fetchPicture, loaded }: { fetchPicture: FetchPicture; loaded: () => void }) {
  /** A picture, whose `url` is null when it cannot be had. */
  interface Kept {
    url?: string | null
    /** Undefined when it was dropped meanwhile. */
    loading: Promise<string | null | undefined>
  }
  const kept = new Map<string, Kept>()
  let running = 0
  const queue: (() => void)[] = []

  const characters = () => [...kept.values()].reduce((sum, { url }) => sum + (url?.length ?? 0), 0)

  async function load(place: string, isWanted: () => boolean): Promise<string | null | undefined> {
    if (running >= AT_ONCE) await new Promise<void>((resolve) => queue.push(resolve))
    if (!isWanted()) {
      queue.shift()?.()
      return undefined
    }
    running++
    const picture = await fetchPicture(place).finally(() => {
      running--
      queue.shift()?.()
    })
    if (!isWanted()) return undefined
    return picture && characters() + picture.url.length <= MOST_CHARACTERS ? picture.url : null
  }

  function find(place: string): Kept {
    const known = kept.get(place)
    if (known) return known
    const entry = {} as Kept
    kept.set(place, entry)
    entry.loading = load(place, () => kept.get(place) === entry).then((url) => {
      entry.url = url
      if (kept.get(place) === entry) loaded()
      return url
    })
    return entry
  }

  return {
    /** Null when it cannot be had, and undefined when it was dropped before it came. */
    get: (place: string): Promise<string | null | undefined> => find(place).loading,
    /** The pictures that are there already. The others are fetched, and `loaded` is called for each. */
    now: (places: readonly string[]): string[] => places.flatMap((place) => find(place).url ?? []),
    /** Drops all other pictures. Those that have failed are tried again when they are wanted next. */
    keepOnly(places: readonly string[]): void {
      const wanted = new Set(places)
      for (const [place, { url }] of kept) if (url === null || !wanted.has(place)) kept.delete(place)
    },
    /** Lets pictures that failed be tried again when they are wanted next. Says whether there were any. */
    forgetFailed(): boolean {
      const failed = [...kept].filter(([, { url }]) => url === null)
      for (const [place] of failed) kept.delete(place)
      return failed.length > 0
    },
  }
}

export type QuestionPictures = ReturnType<typeof createQuestionPictures>
