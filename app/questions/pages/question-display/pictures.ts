import type { ShownQuestion } from '../../shared/question-display'

export type Pictures = ReturnType<typeof createPictures>

/** The pictures of the questions on view. Each is fetched by itself, and `changed` is called when it has come. */
export function createPictures(fetch: (place: string) => Promise<string | null>, changed: () => void) {
  let known = new Map<string, Entry>()

  const isOf = (place: string, { assets, answerHtml }: ShownQuestion) => assets.includes(place) || answerHtml.includes(place)
  const statesOf = (questions: readonly ShownQuestion[]) =>
    [...known].filter(([place]) => questions.some((question) => isOf(place, question))).map(([, { url }]) => url)

  return {
    /** Keeps the pictures of these questions and forgets all others. */
    keep(questions: readonly ShownQuestion[]): void {
      known = new Map([...known].filter(([place]) => questions.some((question) => isOf(place, question))))
    },
    get(place: string): Entry {
      const found = known.get(place)
      if (found) return found
      const entry: Entry = { loading: fetch(place).catch(() => null) }
      known.set(place, entry)
      void entry.loading.then((url) => {
        entry.url = url
        changed()
      })
      return entry
    },
    hasFailed: (questions: readonly ShownQuestion[]) => statesOf(questions).includes(null),
    isLoading: (questions: readonly ShownQuestion[]) => statesOf(questions).includes(undefined),
    forgetFailed(): boolean {
      const before = known.size
      known = new Map([...known].filter(([, { url }]) => url !== null))
      return known.size < before
    },
  }
}

/** A picture. Its `url` is missing while it is on its way, and null when it cannot be had. */
interface Entry {
  url?: string | null
  loading: Promise<string | null>
}
