import { createQrReader } from '../../../media/kit/qr-reader'

/** How wide the searched picture is: smaller than cameras send it, it is quicker to read, and their noise is gone. */
const WIDEST = 960
/**
 * The shortest pause between two looks. A look that takes longer is followed by a pause of the same length, which leaves time for
 * the rest of the PC: a sheet full of writing is slow to search.
 */
const PAUSE_MS = 60
/** How much of the picture is looked at, in turn: in its middle a code has less around it that looks like one. */
const PARTS = [1, 0.8, 0.6]
/** How many looks there are between two reports. */
const REPORT_EVERY = 10

const canvas = document.createElement('canvas')
const picture = canvas.getContext('2d', { willReadFrequently: true }) as CanvasRenderingContext2D

/** Looks for codes in a live picture, as long as `isWanted` says. `report` hears now and then how it goes, for those who help from afar. */
export async function findCodes(
  video: HTMLVideoElement,
  { isWanted, found, report }: { isWanted: () => boolean; found: (code: string) => void; report: (text: string) => void },
): Promise<void> {
  const reader = createQrReader()
  let took = 0
  for (let looks = 0; isWanted(); await new Promise((resolve) => setTimeout(resolve, Math.max(PAUSE_MS, took)))) {
    if (video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA || !video.videoWidth) continue
    const begun = performance.now()
    take(video)
    const code = await reader.read(part(PARTS[looks % PARTS.length] ?? 1))
    took = performance.now() - begun
    looks += 1
    if (looks % REPORT_EVERY === 0) {
      const seen = code === undefined ? 'QR:未检测到' : `QR已解析（${code.length}字节）：${code.slice(0, 60)}`
      report(`Tick:${looks} Video readyState:${video.readyState}/4 Canvas:${canvas.width}x${canvas.height} ${seen}`)
    }
    if (code !== undefined && isWanted()) found(code)
  }
  reader.close()
}

function take(video: HTMLVideoElement): void {
  const scale = Math.min(1, WIDEST / video.videoWidth)
  const [width, height] = [Math.round(video.videoWidth * scale), Math.round(video.videoHeight * scale)]
  if (canvas.width !== width) canvas.width = width
  if (canvas.height !== height) canvas.height = height
  picture.drawImage(video, 0, 0, width, height)
}

/** The middle of the picture. `size` is its share of the width and the height. */
function part(size: number): ImageData {
  const [width, height] = [Math.floor(canvas.width * size), Math.floor(canvas.height * size)]
  const [left, top] = [Math.floor((canvas.width - width) / 2), Math.floor((canvas.height - height) / 2)]
  return picture.getImageData(left, top, width, height)
}
