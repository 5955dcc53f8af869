import { readQr } from '../kit/read-qr'

// Reads codes for pages on a thread of its own (`../kit/qr-reader.ts`).

addEventListener('message', ({ data }: MessageEvent<ImageData>) => postMessage(readQr(data)))
