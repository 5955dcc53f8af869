import type { ShownQuestion } from '../../shared/question-display'

export type Pictures = ReturnType<typeof createPictures>

/** The pictures of what is on view. Each comes by itself; `changed` tells of it. */
export function createPictures(fetch: (place: string) => Promise<string | null>, changed: () => void) {
  let known = new Map<string, { url?: string | null; loading: Promise<string | null> }>()

  return {
    /** Those of other questions are forgotten. */
    keep(questions: readonly ShownQuestion[]): void {
      const wanted = new Set(questions.flatMap(({ assets }) => assets))
      // What stands in an answer is named by its markup alone.
      const answers = questions.map(({ answerHtml }) => answerHtml).join()
      known = new Map([...known].filter(([place]) => wanted.has(place) || answers.includes(place)))
    },
    get(place: string): { url?: string | null; loading: Promise<string | null> } {
      const found = known.get(place)
      if (found) return found
      const entry: { url?: string | null; loading: Promise<string | null> } = { loading: fetch(place).catch(() => null) }
      known.set(place, entry)
      void entry.loading.then((url) => {
        entry.url = url
        changed()
      })
      return entry
    },
    state: () => ({
      failed: [...known.values()].some(({ url }) => url === null),
      loading: [...known.values()].some(({ url }) => url === undefined),
    }),
    forgetFailed(): boolean {
      const before = known.size
      known = new Map([...known].filter(([, { url }]) => url !== null))
      return known.size < before
    },
  }
}
