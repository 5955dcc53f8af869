import { findCodes } from '../kit/find-codes'
import { createGreying, type Still } from '../kit/still'

// Looks for codes for pages on a thread of its own (`../kit/code-finder.ts`).

const greying = createGreying()
/** One picture after another: the page takes the answers in the order in which it has asked. */
let last: Promise<unknown> = Promise.resolve()

async function search({ still, isThorough }: { still: Still; isThorough: boolean }): Promise<void> {
  const greys = await greying(still).finally(() => still.picture.close())
  postMessage(findCodes(greys, { isThorough }))
}

addEventListener('message', ({ data }: MessageEvent<{ still: Still; isThorough: boolean }>) => {
  last = last
    .then(() => search(data))
    .catch((error) => {
      console.warn('[qr] a picture could not be searched:', error)
      postMessage([])
    })
})
