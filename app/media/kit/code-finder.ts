import { findCodes } from './find-codes'
import { createGreying, type Still } from './still'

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
  const searches: { still: Still; answer: (codes: string[]) => void }[] = []
  let worker: Worker | undefined
  let isBroken = false

  const answer = (codes: string[]) => searches.shift()?.answer(codes)
  /** Without a worker the page itself searches, but not thoroughly: people could press nothing for too long. */
  function searchHere(): void {
    const greying = createGreying()
    for (const { still } of [...searches]) answer(isThorough ? [] : findCodes(greying(still)))
  }
  function start(): Worker {
    const started = new Worker('qr-worker.js')
    started.onmessage = ({ data: codes }) => answer(codes)
    started.onerror = () => {
      console.warn('[qr] codes are read on the thread of the page')
      isBroken = true
      searchHere()
    }
    return started
  }

  return {
    search: (still: Still): Promise<string[]> =>
      new Promise((resolve) => {
        searches.push({ still, answer: resolve })
        if (isBroken) return searchHere()
        worker ??= start()
        worker.postMessage({ still, isThorough })
      }),
    close() {
      worker?.terminate()
      worker = undefined
      while (searches.length) answer([])
    },
  }
}
