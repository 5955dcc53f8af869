import { between, fields, number, text } from '../../desktop/shared/read'

/** How well a teacher sees the room. Sizes in pixels, rates in bits per second. */
export interface CameraQualityPreset {
  key: string
  /** For teachers. */
  label: string
  width: number
  height: number
  frameRate: number
  senderBitrate: number
  recorderBitrate: number
}

const presets = {
  smooth: { label: '流畅', width: 1280, height: 720, frameRate: 15, senderBitrate: 1_800_000, recorderBitrate: 2_500_000 },
  high: { label: '高清', width: 1920, height: 1080, frameRate: 15, senderBitrate: 4_000_000, recorderBitrate: 5_000_000 },
  ultra: { label: '超清', width: 1920, height: 1080, frameRate: 20, senderBitrate: 6_500_000, recorderBitrate: 8_000_000 },
}

const names = Object.keys(presets) as (keyof typeof presets)[]
export const CAMERA_VIDEO_QUALITY_PRESETS: readonly CameraQualityPreset[] = names.map((key) => ({ key, ...presets[key] }))

const LIMITS = {
  width: [640, 3840],
  height: [360, 2160],
  frameRate: [5, 30],
  senderBitrate: [800_000, 12_000_000],
  recorderBitrate: [1_200_000, 16_000_000],
} as const

/** A preset by its key, or a record that changes some numbers of one. */
export function resolveVideoQuality(asked: unknown): CameraQualityPreset {
  const record = fields(asked)
  const named = [asked, record.key, record.quality, record.name].map(text).find(Boolean)
  const key = names.find((name) => name === named) ?? 'high'
  const quality = { key, ...presets[key] }
  for (const [name, [lowest, highest]] of Object.entries(LIMITS) as [keyof typeof LIMITS, readonly [number, number]][]) {
    const wanted = number(record[name])
    if (Number.isFinite(wanted) && wanted > 0) quality[name] = between(Math.round(wanted), lowest, highest)
  }
  return quality
}
