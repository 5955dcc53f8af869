import type { PictureSize } from '../../desktop/shared/pictures'
import { between } from '../../desktop/shared/read'

/** How pictures are taken, by what the opened camera gives. */
export interface CameraProfile extends PictureSize {
  tier: '4k' | '1080p' | 'low' | 'unknown'
  widest: number
  quality: number
}

/** The profile until a camera has been opened. */
export const noCamera: CameraProfile = { width: 0, height: 0, tier: 'unknown', widest: 1920, quality: 0.84 }

export function cameraProfile({ width = 0, height = 0 }: Partial<PictureSize>): CameraProfile {
  const pixels = width * height
  if (pixels >= 3_000_000) return { width, height, tier: '4k', widest: 3840, quality: 0.92 }
  if (pixels >= 1_200_000) return { width, height, tier: '1080p', widest: 1920, quality: 0.86 }
  return { width, height, tier: 'low', widest: Math.max(960, width || 1280), quality: 0.82 }
}

/** Into how many parts each side of a picture is cut, so that people far away are found too. `auto` goes by the camera. */
export function tileGrid(choice: string, { width, height }: PictureSize): number {
  if (choice !== 'auto') return between(Math.round(Number(choice)) || 5, 4, 7)
  if (width >= 3000 && height >= 1600) return 7
  return width >= 1280 && height >= 720 ? 6 : 5
}
