import { findCodes } from '../kit/find-codes'
import { createGreying, type Still } from '../kit/still'

// Looks for codes for pages on a thread of its own (`../kit/code-finder.ts`).

const greying = createGreying()

addEventListener('message', ({ data: { still, isThorough } }: MessageEvent<{ still: Still; isThorough: boolean }>) => {
  const greys = greying(still)
  still.picture.close()
  postMessage(findCodes(greys, { isThorough }))
})
