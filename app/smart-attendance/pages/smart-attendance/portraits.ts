import { text } from '../../../desktop/shared/read'
import { ask } from '../../../page-kit/channels'
import type { StudentCrop } from '../../shared/channels'
import { countUnmatched, portraitBox } from '../../shared/evidence'
import type { PersonDetectionResult, SeatedDetection } from '../../shared/person-detection'
import { type RollCall, STORED_CROPS } from '../../shared/roll-call'
import { cutOut, dataUrlOf } from './pictures'

/** How many pictures are sent to the school at once. */
const BATCH = 20

/** The results, each with what is known of the pupil's picture, and the pictures themselves. */
export interface Portraits {
  results: SeatedDetection[]
  crops: StudentCrop[]
  unmatched: number
}

/** Cuts each pupil out of the picture that they were found in; in another one somebody else may sit there. */
export async function cutPortraits(
  result: PersonDetectionResult,
  { pictures, representative, capturedAt }: { pictures: readonly Blob[]; representative: number; capturedAt: string },
): Promise<Portraits> {
  const decoded = new Map<number, Promise<ImageBitmap>>()
  const pictureOf = (index: number) => {
    const picture = pictures[index]
    if (picture && !decoded.has(index)) decoded.set(index, createImageBitmap(picture))
    return decoded.get(index)
  }
  const crops: StudentCrop[] = []
  const results: SeatedDetection[] = []
  for (const found of result.results) {
    const index = found.metadata.evidenceFrameIndex ?? representative
    const picture = found.studentId ? await pictureOf(index) : undefined
    const cropBox = picture && portraitBox(found, picture, result.frames[index]?.imageSize ?? result.imageSize)
    if (!picture || !cropBox) {
      results.push(picture || !found.studentId ? found : withMetadata(found, { cropUploadStatus: 'frame-unavailable' }))
      continue
    }
    const imageBase64 = await dataUrlOf(await cutOut(picture, cropBox))
    const times = { capturedAt, croppedAt: new Date().toISOString() }
    crops.push({ studentId: found.studentId, imageBase64, mimeType: 'image/jpeg', ...times })
    results.push(withMetadata(found, { cropImageUrl: '', cropUploadStatus: 'local', cropBox, ...times }))
  }
  for (const picture of decoded.values()) (await picture).close()
  return { results, crops, unmatched: countUnmatched(result, representative) }
}

/** Gives the school the pupils' pictures. The roll call goes on even if the school does not take them. */
export async function uploadPortraits(call: RollCall, crops: readonly StudentCrop[], say: (text: string) => void): Promise<void> {
  const tally = { generated: crops.length, uploaded: 0, failed: 0, unmatched: call.cropUpload?.unmatched ?? 0 }
  call.cropUpload = tally
  const { sessionId, classId } = call.session
  for (let from = 0; from < crops.length; from += BATCH) {
    const batch = crops.slice(from, from + BATCH)
    const answer = await ask('smart-attendance-upload-crops', { sessionId, classId, crops: batch })
    if (!answer.success) say(`切片上传失败：${answer.message || '服务端未确认'}，人数仍会回传。`)
    const stored = new Map((answer.success ? answer.uploaded : []).map((crop) => [text(crop.studentId), crop]))
    for (const { studentId } of batch) {
      const crop = stored.get(studentId)
      const isStored = crop?.url.startsWith(STORED_CROPS) ?? false
      tally[isStored ? 'uploaded' : 'failed'] += 1
      const found = call.found.get(studentId)
      if (!found) continue
      const kept = crop && isStored ? { cropImageUrl: crop.url, capturedAt: crop.capturedAt, croppedAt: crop.croppedAt } : {}
      call.found.set(studentId, withMetadata({ ...found, ...kept }, { ...kept, cropUploadStatus: isStored ? 'uploaded' : 'failed' }))
    }
  }
  say(`切片上传成功 ${tally.uploaded}/${tally.generated} 张，失败 ${tally.failed} 张。`)
}

const withMetadata = (found: SeatedDetection, known: object): SeatedDetection => ({
  ...found,
  metadata: { ...found.metadata, ...known },
})
