import { findCodes } from './find-codes'
import { createGreying, type Still } from './still'

/** A search leaves much memory behind, and a page may stay open all day after its last one. */
const IDLE_MS = 60_000

/**
 * Looks for codes beside the page: on an old PC that takes up to half a second for each picture, in which nobody could press
 * anything. A thorough search takes longer, and has a thread of its own, so that no code waits for it that is read at once.
 */
export function createCodeFinder() {
  const [quick, thorough] = [createSearcher(false), createSearcher(true)]
  return {
    /** The texts of the codes in a picture; now and then one is missed. */
    find: quick.search,
    /** All of them, also those that are very small, blurred or bent. */
    async findThoroughly(still: Still): Promise<string[]> {
      const codes = await Promise.all([quick.search(still), thorough.search(still)])
      return [...new Set(codes.flat())]
    },
    close() {
      quick.close()
      thorough.close()
    },
  }
}

function createSearcher(isThorough: boolean) {
  /** What the worker was asked; it answers in the same order. */
  let searches: { still: Still; answer: (codes: string[]) => void }[] = []
  let worker: Worker | undefined
  let rest: ReturnType<typeof setTimeout> | undefined
  let isBroken = false

  /** Without a worker the page itself searches, but not thoroughly: people could press nothing for too long. */
  const searchHere = async (still: Still) => (isThorough ? [] : findCodes(await createGreying()(still)))

  function start(): Worker {
    const started = new Worker('qr-worker.js')
    started.onmessage = ({ data: codes }) => searches.shift()?.answer(codes)
    started.onerror = () => {
      console.warn('[qr] codes are read on the thread of the page')
      isBroken = true
      for (const { still, answer } of searches) searchHere(still).then(answer, () => answer([]))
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
    search(still: Still): Promise<string[]> {
      if (isBroken) return searchHere(still)
      clearTimeout(rest)
      rest = setTimeout(close, IDLE_MS)
      worker ??= start()
      worker.postMessage({ still, isThorough })
      return new Promise((answer) => searches.push({ still, answer }))
    },
    close,
  }
}
