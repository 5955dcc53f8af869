import { schoolTime } from '../../../connection/kit/school-time'
import { refuse } from '../../../desktop/shared/outcome'
import { ask } from '../../../page-kit/channels'
import type { StudentCrop } from '../../shared/channels'
import type { PersonDetectionRequest, PersonDetectionResult } from '../../shared/person-detection'
import { addPortraits, applyDetection, type Look, lookAt, progressOf, type RollCall, wholeOf } from '../../shared/roll-call'
import { type PictureSource, pause } from './picture-source'
import { annotate, dataUrlOf, EVIDENCE_QUALITY } from './pictures'
import { cutPortraits, uploadPortraits } from './portraits'

/** A roll call with the pictures that prove it. */
export type PicturedRollCall = RollCall & {
  /** The picture that the results come from. */
  evidence?: Blob
  /** The same as a data URL, with everybody marked. */
  annotated?: string
  /** Pupils' pictures, as long as the school has not been asked to keep them. */
  crops?: readonly StudentCrop[]
  /** Set while the seats light up one by one: the pupils whose seats are lit already, and the last one of them. */
  lit?: { ids: ReadonlySet<string>; last: string }
}

export interface DetectionNeeds {
  source: PictureSource
  /** How the class sits now, and where the camera sees the seats. */
  readSeatLayout: () => Promise<unknown>
  choices: () => Pick<PersonDetectionRequest, 'tileGrid' | 'seatwiseMode'>
  say: (text: string) => void
  draw: () => void
}

type Taken = { pictures: readonly Blob[]; times: readonly string[]; look: Look }

const SERIES = 7
const SHORTEST_SERIES = 3
const INTERVAL_MS = 700
const PATIENCE_MS = 10_000
const LIGHT_MS = 120
const BLACK = 2

/**
 * Finds the class in pictures of the room. Each function resolves to whether it has found anything out. If it has not, it has told
 * people why.
 */
export function createDetection({ source, readSeatLayout, choices, say, draw }: DetectionNeeds) {
  /** Takes the roll from one picture, in the best quality. */
  async function runAiDetection(call: PicturedRollCall): Promise<boolean> {
    const look = lookAt(call, schoolTime())
    const frame = await source.usableFrame(PATIENCE_MS, EVIDENCE_QUALITY)
    if (!frame) return fail('摄像头画面未就绪，无法AI检测。')
    const taken = { pictures: [frame.picture], times: [now()], look }
    say(frame.brightness < BLACK ? '摄像头画面仍然偏黑，AI检测可能不准确。' : '正在本地运行AI检测...')
    const answer = await detect(call, taken.pictures)
    if (!answer.success) return fail(answer.message || 'AI检测不可用，保持未确认状态。')
    await takeOver(call, answer, taken)
    say(
      answer.specificAbsenceAvailable
        ? `AI检测完成：识别 ${call.personCount} 人，匹配 ${call.matched} 个座位，可用于具体学生缺勤判断。`
        : `AI检测完成：识别 ${call.personCount} 人。当前没有该班级摄像头座位映射文件，只回传人数，不自动判断具体缺勤学生。`,
    )
    return true
  }

  /** Takes the roll from several pictures, of which the program uses as many as it needs to be sure. */
  async function runStableAiDetection(call: PicturedRollCall): Promise<boolean> {
    const look = lookAt(call, schoolTime())
    const pictures: Blob[] = []
    const times: string[] = []
    for (let index = 1; index <= SERIES; index++) {
      if (index > 1) await pause(INTERVAL_MS)
      const frame = await source.usableFrame(PATIENCE_MS)
      if (frame) {
        pictures.push(frame.picture)
        times.push(now())
      }
      say(`自适应多帧：已采集第 ${index}/${SERIES} 帧。`)
    }
    if (pictures.length < SHORTEST_SERIES) return fail('有效画面不足 3 帧，无法进行自适应多帧考勤。')
    say(`已采集 ${pictures.length} 帧，模型将根据稳定度使用 3、5 或 7 帧。`)
    const answer = await detect(call, pictures)
    if (!answer.success) return fail(answer.message || '自适应多帧检测失败。')
    await takeOver(call, answer, { pictures, times, look })
    const counts = answer.rawSampleCounts.join(' / ') || '-'
    const frames = answer.framesAnalyzed || answer.frames.length || 1
    say(
      answer.specificAbsenceAvailable
        ? `自适应多帧完成：使用 ${frames} 帧，单帧人数 ${counts}，中位数 ${call.personCount} 人。${fusionOf(answer)}`
        : `识别 ${call.personCount} 人。座位映射覆盖率不足，未匹配学生保持待确认；请使用多锚点重新标定摄像头座位。`,
    )
    return true
  }

  /** Takes the roll from a picture or video of this PC, as a test. Nothing leaves the PC. */
  async function runImportedMediaDetection(call: PicturedRollCall): Promise<boolean> {
    const look = lookAt(call, schoolTime())
    const { media } = source.state()
    if (!media) return fail('请先导入一张图片或一段视频。')
    try {
      source.setStatus(media.kind === 'image' ? '正在本机检测导入图片...' : '正在从视频当前位置采集画面...')
      const all = media.picture ? [media.picture] : await source.videoFrames(SERIES, INTERVAL_MS)
      if (!all.length) refuse('没有从视频中取得有效画面')
      const pictures = all.length < SHORTEST_SERIES ? all.slice(0, 1) : all
      say(pictures.length > 1 ? `正在使用 P2PNet 自适应多帧检测（${pictures.length} 帧）...` : '正在使用 P2PNet 单张检测...')
      const answer = await detect(call, pictures)
      if (!answer.success) refuse(answer.message || 'P2PNet 未返回有效结果')
      call.lit = { ids: new Set(), last: '' }
      await takeOver(call, answer, { pictures, times: pictures.map(now), look })
      await lightSeats(call)
      const found = `识别 ${call.personCount} 人，匹配 ${call.matched} 个座位。`
      source.setStatus(`模拟检测完成：${found}`)
      say(`本地模拟检测完成：${found}可在座位表中手动修正，确认后再上传服务器。${fusionOf(answer)}`)
      return true
    } catch (error) {
      source.setStatus('')
      return fail(`本地模拟检测失败：${(error as Error).message}`)
    } finally {
      call.lit = undefined
      draw()
    }
  }

  function fail(text: string): false {
    say(text)
    return false
  }

  async function detect(call: PicturedRollCall, pictures: readonly Blob[]) {
    const seatLayout = await readSeatLayout()
    return ask('smart-attendance-run-ai-detection', {
      classId: call.session.classId,
      images: await Promise.all(pictures.map(dataUrlOf)),
      adaptiveSequence: pictures.length > 1,
      students: call.attendees.map(({ pupil, status, confidence }) => ({ ...pupil.record, status, confidence })),
      seatLayout: seatLayout ?? undefined,
      detectorMode: 'p2pnet',
      scoreThreshold: 0.5,
      tileMode: 'off',
      countMode: 'p2pnet',
      ...choices(),
    })
  }

  /** Writes the results into the roll call, shows them, and sends them on if the school has asked for them. */
  async function takeOver(call: PicturedRollCall, answer: PersonDetectionResult, { pictures, times, look }: Taken): Promise<void> {
    const { representative, matched, result } = wholeOf(answer, pictures.length)
    // In a test, pupils who are found count as present unless the program says otherwise.
    if (call.testMedia) result.results = result.results.map((found) => ({ ...found, status: found.status || 'present' }))
    call.evidence = pictures[representative]
    call.detectedAt = times[representative] ?? now()
    call.personCount = result.personCount
    call.matched = call.testMedia ? matched || result.results.length : matched
    call.mapping = result.seatMapping
    applyDetection(call, result.results, look)
    draw()

    const isReported = call.session.sessionId !== '' && !call.testMedia
    const report = async (phase: 'detected' | 'crops') => {
      const results = result.results.map((found) => call.found.get(found.studentId) ?? found)
      const progress = isReported && progressOf(call, { ...result, results }, phase, Date.now())
      if (progress) await ask('smart-attendance-submit-results', progress).catch(() => {})
    }
    await report('detected')
    try {
      const { results, crops, unmatched } = await cutPortraits(result, { pictures, representative, capturedAt: call.detectedAt })
      call.cropUpload = { generated: crops.length, uploaded: 0, failed: 0, unmatched }
      call.crops = isReported ? undefined : crops
      addPortraits(call, results, crops)
      draw()
      if (isReported) await uploadPortraits(call, crops, say)
    } catch (error) {
      say(`切片处理失败，人数仍会回传：${(error as Error).message}`)
    }
    await report('crops')
    await showEvidence(call, result, isReported)
  }

  async function showEvidence(call: PicturedRollCall, result: PersonDetectionResult, isReported: boolean): Promise<void> {
    if (!call.evidence) return
    try {
      const annotated = await dataUrlOf(await annotate(call.evidence, result))
      call.annotated = annotated
      call.annotatedSnapshotUrl = ''
      draw()
      if (!isReported) return
      const { sessionId, classId } = call.session
      const answer = await ask('smart-attendance-upload-snapshot', { sessionId, classId, imageBase64: annotated, annotated: true })
      if (answer.success) call.annotatedSnapshotUrl = answer.url
      else say(answer.message || 'AI检测图上传失败')
    } catch (error) {
      console.warn('[smart-attendance] no picture of the results:', error)
    }
  }

  /** Lights up the seats one after the other, as the class watches. */
  async function lightSeats(call: PicturedRollCall): Promise<void> {
    const ids = new Set<string>()
    for (const { studentId: id, status } of call.found.values()) {
      if (status === 'unknown') continue
      ids.add(id)
      call.lit = { ids, last: id }
      draw()
      await pause(LIGHT_MS)
    }
  }

  return { runAiDetection, runStableAiDetection, runImportedMediaDetection }
}

const now = () => new Date().toISOString()

/** Says how single seats were compared over a series of pictures. */
function fusionOf({ seatwiseShadow }: PersonDetectionResult): string {
  if (!seatwiseShadow) return ''
  const { applied, coverage, disagreementCount, reasons } = seatwiseShadow
  const compared = `覆盖 ${Math.round(coverage * 100)}%，差异 ${disagreementCount} 项`
  return applied ? `座位级融合已采用：${compared}。` : `座位级融合未采用：${compared}${reasons.length ? `，${reasons.join('、')}` : ''}。`
}
