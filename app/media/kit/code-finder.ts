import { findCodes } from './find-codes'
import { createGreying, type Still } from './still'

/** A search leaves much memory behind, and a page may stay open all day after its last one. */
const IDLE_MS = 60_000

/**
 * Looks for codes beside the page: on an old PC that takes up to a second for each picture, in which nobody could press anything.
 * `findHard` has a thread of its own, so that `find` need not wait for it.
 */
export function createCodeFinder() {
  const [looks, attempts] = [createSearcher(), createSearcher()]
  const find = (still: Still) => looks.search(still, false)
  return {
    /** The texts of the codes in a picture; now and then one is missed. */
    find,
    /** All of them, also those that are very small, blurred or bent. Takes the texts that `find` has found already. */
    async findAll(still: Still, found?: readonly string[]): Promise<string[]> {
      const codes = await Promise.all([found ?? find(still), looks.search(still, true)])
      return [...new Set(codes.flat())]
    },
    /** Those that are hard to read, while `find` goes on. */
    findHard: (still: Still) => attempts.search(still, true),
    close() {
      looks.close()
      attempts.close()
    },
  }
}

function createSearcher() {
  /** What the worker was asked; it answers in the same order. */
  let searches: { still: Still; isThorough: boolean; answer: (codes: string[]) => void }[] = []
  let worker: Worker | undefined
  let rest: ReturnType<typeof setTimeout> | undefined
  let isBroken = false

  /** Without a worker the page itself searches, but not thoroughly: people could press nothing for too long. */
  const searchHere = async (still: Still, isThorough: boolean) => (isThorough ? [] : findCodes(await createGreying()(still)))

  function start(): Worker {
    const started = new Worker('qr-worker.js')
    started.onmessage = ({ data: codes }) => searches.shift()?.answer(codes)
    started.onerror = () => {
      console.warn('[qr] codes are read on the thread of the page')
      isBroken = true
      for (const { still, isThorough, answer } of searches) searchHere(still, isThorough).then(answer, () => answer([]))
      searches = []
    }
    return started
  }

  function close(): void {
    worker?.terminate()
    worker = undefined
    for (const { answer } of searches) answer([])
    searches = []
  }

  return {
    search(still: Still, isThorough: boolean): Promise<string[]> {
      if (isBroken) return searchHere(still, isThorough)
      clearTimeout(rest)
      rest = setTimeout(close, IDLE_MS)
      worker ??= start()
      worker.postMessage({ still, isThorough })
      return new Promise((answer) => searches.push({ still, isThorough, answer }))
    },
    close,
  }
}
