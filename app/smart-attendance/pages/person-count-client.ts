import { refuse } from '../../desktop/shared/outcome'
import { ask } from '../../page-kit/channels'
import type { PersonCountRequest, PersonDetectionAnswer } from '../shared/person-detection'

interface CaptureOptions {
  /** A larger picture is made smaller, never the other way round. */
  maxWidth?: number
  mimeType?: string
  quality?: number
}

type CountOptions = Omit<PersonCountRequest, 'imageBase64' | 'videoPath'>

/** What a video shows now, as a data URL. */
export function captureVideoFrame(
  video: HTMLVideoElement,
  { maxWidth = 1920, mimeType = 'image/jpeg', quality = 0.82 }: CaptureOptions = {},
): string {
  const { videoWidth, videoHeight } = video
  if (!videoWidth || !videoHeight) refuse('画面未准备好')
  const scale = Math.min(1, maxWidth / videoWidth)
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(videoWidth * scale))
  canvas.height = Math.max(1, Math.round(videoHeight * scale))
  canvas.getContext('2d')?.drawImage(video, 0, 0, canvas.width, canvas.height)
  return canvas.toDataURL(mimeType, quality)
}

export const countImageBase64 = (imageBase64: string, options: CountOptions = {}) =>
  ask('local-person-count-run-inference', { ...options, imageBase64 })

export const countVideoPath = (videoPath: string, options: CountOptions = {}) =>
  ask('local-person-count-run-inference', { ...options, videoPath })

const SHORTEST_INTERVAL_MS = 500

export interface CountLoopOptions {
  video: HTMLVideoElement
  /** From the end of one count to the next. Asked each time, so that it can be changed meanwhile. */
  intervalMs?: () => number
  capture?: CaptureOptions
  inference?: () => CountOptions
  onResult(answer: PersonDetectionAnswer): void
  onError(error: Error): void
}

/** Counts the people in front of the camera again and again, one count at a time. The first count comes after an interval. */
export function createCameraPersonCountLoop({
  video,
  intervalMs = () => 2000,
  capture,
  inference = () => ({}),
  onResult,
  onError,
}: CountLoopOptions) {
  let stopped = false
  let running = false
  let timer = 0

  function wait() {
    clearTimeout(timer)
    if (!stopped) timer = window.setTimeout(runOnce, Math.max(SHORTEST_INTERVAL_MS, intervalMs()))
  }

  /** Does nothing while a count runs. */
  async function runOnce(): Promise<void> {
    if (stopped || running) return
    running = true
    try {
      const answer = await countImageBase64(captureVideoFrame(video, capture), inference())
      if (!stopped) onResult(answer)
    } catch (error) {
      if (!stopped) onError(error as Error)
    } finally {
      running = false
      wait()
    }
  }

  wait()
  return {
    runOnce,
    stop() {
      stopped = true
      clearTimeout(timer)
    },
  }
}
