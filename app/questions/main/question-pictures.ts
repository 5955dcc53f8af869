import type { FetchPicture } from './school-pictures'

const AT_ONCE = 4
/** Of all that is kept, as data URLs. */
const MOST_CHARACTERS = 24 * 2 ** 20

/** The pictures of what is on view. They are fetched as they are wanted, a few at a time, and kept until it changes. */
export function createQuestionPictures({ fetchPicture, loaded }: { fetchPicture: FetchPicture; loaded: () => void }) {
  type Kept = { url?: string | null; loading: Promise<string | null> }
  let kept = new Map<string, Kept>()
  let characters = 0
  let running = 0
  const queue: (() => void)[] = []

  async function load(place: string, own: Map<string, Kept>): Promise<string | null> {
    if (running >= AT_ONCE) await new Promise<void>((resolve) => queue.push(resolve))
    // Turned away while it waited.
    if (own !== kept) {
      queue.shift()?.()
      return null
    }
    running++
    const picture = await fetchPicture(place).finally(() => {
      running--
      queue.shift()?.()
    })
    if (own !== kept || !picture || characters + picture.url.length > MOST_CHARACTERS) return null
    characters += picture.url.length
    return picture.url
  }

  function find(place: string): Kept {
    const known = kept.get(place)
    if (known) return known
    const own = kept
    const entry: Kept = { loading: load(place, own) }
    own.set(place, entry)
    void entry.loading.then((url) => {
      entry.url = url
      if (own === kept) loaded()
    })
    return entry
  }

  return {
    /** Null when it cannot be had, or nobody wants it any more. */
    get: (place: string): Promise<string | null> => find(place).loading,
    /** What is there already; the others are on their way, and `loaded` tells of each. */
    now: (places: readonly string[]): string[] => places.flatMap((place) => find(place).url ?? []),
    /** Lets pictures that failed be tried again when they are wanted next. Says whether there were any. */
    forgetFailed(): boolean {
      const failed = [...kept].filter(([, { url }]) => url === null)
      for (const [place] of failed) kept.delete(place)
      return failed.length > 0
    },
    clear(): void {
      kept = new Map()
      characters = 0
    },
  }
}

export type QuestionPictures = ReturnType<typeof createQuestionPictures>
