import { type FileHandle, mkdir, open, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Sender } from '../../desktop/main/channels'
import type { Core } from '../../desktop/main/core'
import { refuse } from '../../desktop/shared/outcome'
import { text } from '../../desktop/shared/read'

/**
 * Writes what the camera records as it comes: a lesson is larger than a page's memory, and what was recorded before the
 * PC lost its power is still there.
 */
export function createCameraRecordings(
  { channels, clock, stage }: Pick<Core, 'channels' | 'clock' | 'stage'>,
  { from, folder, classId }: { from: Sender; folder: () => string; classId: () => unknown },
) {
  const recordings = new Map<number, { file: FileHandle; filePath: string }>()
  let last = 0
  stage.report(() => (recordings.size ? [{ kind: 'recording', origin: 'live', state: 'shown' }] : []))

  function recording(id: number) {
    const found = recordings.get(id)
    if (!found) refuse('录像已结束')
    return found
  }

  channels.answer('camera-recording-open', from, async () => {
    const filePath = join(folder(), recordingName(classId(), clock.now()))
    await mkdir(folder(), { recursive: true })
    const id = ++last
    recordings.set(id, { file: await open(filePath, 'wx'), filePath })
    return { id, filePath }
  })
  channels.answer('camera-recording-append', from, ({ id, bytes }) => recording(id).file.appendFile(bytes))
  channels.answer('camera-recording-close', from, async (id) => {
    const { file, filePath } = recording(id)
    recordings.delete(id)
    const { size } = await file.stat()
    await file.close()
    // An empty recording goes, or somebody would look for a lesson in it.
    if (!size) await rm(filePath, { force: true })
    return { fileSize: size }
  })

  return {
    /** Call when the page that recorded is gone; what it has sent is kept. */
    closeAll(): void {
      for (const { file } of recordings.values()) file.close().catch((error) => console.warn('[camera] recording not closed:', error))
      recordings.clear()
    },
  }
}

export const recordingName = (classId: unknown, at: number) =>
  `class-${text(classId).replace(/[^\w.-]+/g, '_') || 'unknown'}-${new Date(at).toISOString().replace(/[:.]/g, '-')}.webm`
