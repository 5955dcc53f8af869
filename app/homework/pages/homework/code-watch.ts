import { createCodeFinder } from '../../../media/kit/code-finder'
import { type Still, withStill } from '../../../media/kit/still'

/**
 * The shortest pause between two looks. A look that takes longer is followed by a pause of the same length, which leaves time for
 * the rest of the PC: a sheet full of writing is slow to search.
 */
const PAUSE_MS = 60
/** A look during which the PC was asleep has taken all night, and is not followed by as long a pause. */
const LONGEST_PAUSE_MS = 3000
/** After so long without any code those are searched for, too, that are hard to read, with pauses that are no shorter. */
const HARD_AFTER_MS = 1500
/** How often the picture is searched for all its codes, as long as one is seen there. */
const SEARCH_ALL_MS = 1000
/** How many looks there are between two reports. */
const REPORT_EVERY = 10

/** Pauses for as long as the work before has taken. */
const pause = (took: number, least: number) =>
  new Promise((resolve) => setTimeout(resolve, Math.min(LONGEST_PAUSE_MS, Math.max(least, took))))

/**
 * Looks for codes in a live picture, as long as `isWanted` says. `found` hears of each picture which codes are seen there, and
 * `report` now and then how it goes, for those who help from afar.
 */
export async function watchCodes(
  video: HTMLVideoElement,
  { isWanted, found, report }: { isWanted: () => boolean; found: (codes: readonly string[]) => void; report: (text: string) => void },
): Promise<void> {
  const finder = createCodeFinder()
  let took = 0
  let lastSeenAt = performance.now()
  let isTryingHard = false
  let all = { codes: [] as readonly string[], at: 0 }

  /** Beside a code there may be that of another sheet, which is harder to read. */
  async function look(still: Still): Promise<readonly string[]> {
    const codes = await finder.find(still)
    if (!codes.length) return codes
    const isSame = codes.length === all.codes.length && codes.every((code) => all.codes.includes(code))
    if (!isSame || performance.now() - all.at >= SEARCH_ALL_MS) all = { codes: await finder.findAll(still, codes), at: performance.now() }
    return all.codes
  }

  function take(codes: readonly string[]): void {
    if (codes.length) lastSeenAt = performance.now()
    if (isWanted()) found(codes)
  }

  /** The looks go on meanwhile. */
  async function tryHard(): Promise<void> {
    const begun = performance.now()
    isTryingHard = true
    const codes = await withStill(video, finder.findHard)
    if (codes?.length) take(codes)
    await pause(performance.now() - begun, HARD_AFTER_MS)
    isTryingHard = false
  }

  for (let looks = 0; isWanted(); await pause(took, PAUSE_MS)) {
    if (video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA || !video.videoWidth) continue
    const begun = performance.now()
    if (!isTryingHard && begun - lastSeenAt >= HARD_AFTER_MS) void tryHard()
    const codes = (await withStill(video, look)) ?? []
    took = performance.now() - begun
    looks += 1
    if (looks % REPORT_EVERY === 0) {
      const [code] = codes
      const seen = code === undefined ? 'QR:未检测到' : `QR已解析（${code.length}字节）：${code.slice(0, 60)}`
      report(`Tick:${looks} Video readyState:${video.readyState}/4 Canvas:${video.videoWidth}x${video.videoHeight} ${seen}`)
    }
    take(codes)
  }
  finder.close()
}
