import { readQr } from './read-qr'

/**
 * Looks for a code in one picture after another, on a thread of its own: on an old PC that takes up to half a second for each,
 * in which nobody could press anything.
 */
export function createQrReader() {
  let worker: Worker | undefined = new Worker('qr-worker.js')
  let answer = (_text?: string) => {}
  let readHere = () => {}
  worker.onmessage = ({ data: text }) => answer(text)
  worker.onerror = () => {
    console.warn('[qr] codes are read on the thread of the page')
    worker = undefined
    readHere()
  }

  return {
    read: ({ data, width, height, colorSpace }: ImageData): Promise<string | undefined> =>
      new Promise((resolve) => {
        const picture = { data, width, height, colorSpace }
        answer = resolve
        readHere = () => resolve(readQr(picture))
        if (worker) worker.postMessage(picture)
        else readHere()
      }),
    close: () => worker?.terminate(),
  }
}
