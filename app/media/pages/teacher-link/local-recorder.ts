import { type Outcome, refuse } from '../../../desktop/shared/outcome'
import { ask, textForPeople } from '../../../page-kit/channels'
import type { CameraQualityPreset } from '../../shared/camera-quality'

const SLICE_MS = 1000
const STOP_TIMEOUT_MS = 10_000
const NOT_SAVED = '保存本地录像失败'
const EMPTY = '没有录到画面，请检查摄像头后重新录像'

/** How a recording began, goes on or ended; what does not apply is left out. */
export type CameraRecordingResult = Outcome<object> & {
  /** Whether one runs now. */
  recording: boolean
  filePath?: string
  startedAt?: number
  fileSize?: number
  durationMs?: number
  mimeType?: string
  quality?: CameraQualityPreset
}

interface Recording {
  recorder: MediaRecorder
  filePath: string
  startedAt: number
  ended: Promise<CameraRecordingResult>
}

/** Records what the camera sees into a file of this PC, which grows second by second: a lesson would fill the memory. */
export function createLocalRecorder() {
  let current: Promise<Recording> | undefined
  let startedAt: number | null = null
  /** Nobody has been told yet that the last one broke off, perhaps since the disk was full. */
  let failure: CameraRecordingResult | undefined

  async function begin(stream: MediaStream, quality: CameraQualityPreset): Promise<Recording> {
    const { id, filePath } = await ask('camera-recording-open')
    const mimeType = ['video/webm;codecs=vp9', 'video/webm;codecs=vp8', 'video/webm'].find((type) => MediaRecorder.isTypeSupported(type))
    const recorder = new MediaRecorder(stream, { mimeType, videoBitsPerSecond: quality.recorderBitrate })
    const begun = Date.now()
    const begunAt = performance.now()
    let written = Promise.resolve()
    let broken: unknown

    recorder.ondataavailable = ({ data }) => {
      written = written.then(async () => {
        if (broken || !data.size) return
        try {
          await ask('camera-recording-append', { id, bytes: new Uint8Array(await data.arrayBuffer()) })
        } catch (error) {
          broken = error
          if (recorder.state !== 'inactive') recorder.stop()
        }
      })
    }
    recorder.onerror = (event) => console.warn('[camera] recorder:', event)

    const finish = async (): Promise<CameraRecordingResult> => {
      const durationMs = Math.round(performance.now() - begunAt)
      current = undefined
      startedAt = null
      await written
      try {
        const { fileSize } = await ask('camera-recording-close', id)
        if (broken) throw broken
        if (!fileSize) refuse(EMPTY)
        return { success: true, recording: false, filePath, fileSize, durationMs, mimeType: recorder.mimeType || 'video/webm', quality }
      } catch (error) {
        console.error('[camera] recording not saved:', error)
        return (failure = { success: false, recording: false, filePath, message: textForPeople(error) || NOT_SAVED, durationMs })
      }
    }
    const ended = new Promise<CameraRecordingResult>((resolve) => {
      recorder.onstop = () => resolve(finish())
    })
    recorder.start(SLICE_MS)
    startedAt = begun
    return { recorder, filePath, startedAt: begun, ended }
  }

  return {
    /** When the running recording began. */
    startedAt: () => startedAt,

    async start(stream: MediaStream, quality: CameraQualityPreset): Promise<CameraRecordingResult> {
      if (!('MediaRecorder' in globalThis)) return { success: false, recording: false, message: '当前桌面端不支持本地录像' }
      const isNew = !current
      current ??= begin(stream, quality)
      failure = undefined
      try {
        const { filePath, startedAt: at } = await current
        const running = { success: true as const, recording: true, filePath, startedAt: at }
        return isNew ? { ...running, quality } : { ...running, message: '本地录像已在进行中' }
      } catch (error) {
        console.error('[camera] no recording:', error)
        current = undefined
        return { success: false, recording: false, message: textForPeople(error) || NOT_SAVED }
      }
    },

    async stop(): Promise<CameraRecordingResult> {
      const told = failure
      failure = undefined
      const running = await current?.catch(() => undefined)
      if (!running) return told ?? { success: true, recording: false, message: '没有正在进行的本地录像' }
      if (running.recorder.state !== 'inactive') running.recorder.stop()
      const late: CameraRecordingResult = { success: false, recording: false, message: '停止本地录像超时' }
      const result = await Promise.race([
        running.ended,
        new Promise<CameraRecordingResult>((resolve) => setTimeout(resolve, STOP_TIMEOUT_MS, late)),
      ])
      failure = undefined
      return result
    },
  }
}
