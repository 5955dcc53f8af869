import { readQr } from '../../kit/read-qr'

/** Parts of a picture, as fractions of it: left, top, width, height. */
type Region = readonly [left: number, top: number, width: number, height: number]

/** Where a code is looked for, and in which order. */
export const strategies = {
  balanced: {
    label: '平衡模式',
    regions: { full: [0, 0, 1, 1], 'center-80': [0.1, 0.1, 0.8, 0.8], 'left-70': [0, 0, 0.7, 1], 'left-top-65': [0, 0, 0.65, 0.8] },
  },
  left: { label: '左侧强化', regions: { 'left-75': [0, 0, 0.75, 1], 'left-top-70': [0, 0, 0.7, 0.82], full: [0, 0, 1, 1] } },
  center: { label: '中间强化', regions: { 'center-70': [0.15, 0.15, 0.7, 0.7], 'center-60': [0.2, 0.2, 0.6, 0.6], full: [0, 0, 1, 1] } },
} as const satisfies Record<string, { label: string; regions: Record<string, Region> }>

export type Strategy = keyof typeof strategies

export interface Found {
  text: string
  format: string
  /** What has read the code, and in which part of the picture. */
  reader: string
}

export interface Search {
  found?: Found
  /** What was tried, in order. */
  log: string[]
}

/** A reader that some systems have of their own; it knows other kinds of codes, too. */
export interface SystemReader {
  detect(picture: ImageData): Promise<readonly { rawValue: string; format?: string }[]>
}

/** A region in pixels, never beyond the picture. */
export function pixelsOf([left, top, width, height]: Region, picture: { width: number; height: number }) {
  const x = Math.trunc(left * picture.width)
  const y = Math.trunc(top * picture.height)
  const within = (part: number, whole: number, from: number) => Math.max(1, Math.min(Math.trunc(part * whole), whole - from))
  return { x, y, width: within(width, picture.width, x), height: within(height, picture.height, y) }
}

/** Makes everything black or white: pale codes stand out, those in the shade are lost. */
export function inHighContrast({ data, width, height, colorSpace }: ImageData): ImageData {
  const sharp = new Uint8ClampedArray(data.length).fill(255)
  for (let at = 0; at < data.length; at += 4) {
    const grey = 0.299 * (data[at] ?? 0) + 0.587 * (data[at + 1] ?? 0) + 0.114 * (data[at + 2] ?? 0)
    if (grey <= 150) sharp.fill(0, at, at + 3)
  }
  return { data: sharp, width, height, colorSpace }
}

/** Tries one region after the other, with all that reads codes, until one is found. */
export async function findCode(
  picture: { width: number; height: number; cut(x: number, y: number, width: number, height: number): ImageData },
  strategy: Strategy,
  system?: SystemReader,
): Promise<Search> {
  const log: string[] = []
  for (const [region, part] of Object.entries<Region>(strategies[strategy].regions)) {
    const { x, y, width, height } = pixelsOf(part, picture)
    const cut = picture.cut(x, y, width, height)
    const readers: Record<string, () => Promise<Omit<Found, 'reader'> | undefined>> = {
      ...(system && { 系统条码: () => readWithSystem(system, cut) }),
      '二维码 · 原始': () => readPlain(cut),
      '二维码 · 高对比': () => readPlain(inHighContrast(cut)),
    }
    for (const [name, read] of Object.entries(readers)) {
      const reader = `${name} / ${region}`
      try {
        const found = await read()
        log.push(found ? `${reader}：命中 ${found.format}` : `${reader}：未识别`)
        if (found) return { found: { ...found, reader }, log }
      } catch (error) {
        log.push(`${reader}：${(error as Error).message}`)
      }
    }
  }
  return { log }
}

async function readWithSystem(system: SystemReader, picture: ImageData) {
  const [code] = await system.detect(picture)
  return code && { text: code.rawValue, format: code.format || 'barcode' }
}

async function readPlain(picture: ImageData) {
  const text = readQr(picture)
  return text === undefined ? undefined : { text, format: 'qr_code' }
}
