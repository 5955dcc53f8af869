import { type Outcome, refuse } from '../../../desktop/shared/outcome'
import { ask } from '../../../page-kit/channels'
import type { SmartAttendanceSession } from '../../shared/session'
import type { createDetection, PicturedRollCall } from './detection'
import { type PictureSource, pause } from './picture-source'
import { dataUrlOf, EVIDENCE_QUALITY } from './pictures'

/** Cameras need a while to get used to the light. */
const WARM_UP_MS = 6500
const BLACK = 2

export interface FlowNeeds {
  source: PictureSource
  detection: ReturnType<typeof createDetection>
  submit: (call: PicturedRollCall, options: { review: boolean }) => Promise<Outcome>
  say: (text: string) => void
}

/** Why a roll call that nobody watches has ended; the school knows the phases by name. */
class FlowFailure extends Error {
  constructor(
    readonly phase: string,
    message: string,
  ) {
    super(message)
  }
}

/** What the page does by itself in a window that nobody sees. The teacher who asked for it hears how it ends, in any case. */
export function createFlows({ source, detection, submit, say }: FlowNeeds) {
  async function warmUp({ deviceId }: SmartAttendanceSession, noCamera: string) {
    if (!(await source.start(deviceId || undefined))) throw new FlowFailure('camera', noCamera)
    say('摄像头预热中，等待自动曝光和对焦稳定...')
    await pause(WARM_UP_MS)
  }

  async function takeRoll(call: PicturedRollCall): Promise<void> {
    const isSingle = call.session.singleFrameMode
    const kind = isSingle ? '单张考勤' : '自动考勤'
    say(isSingle ? '单张模式：正在后台拍摄一张照片进行智能考勤。' : '自动模式：正在后台执行智能考勤。')
    if (!call.attendees.length) throw new FlowFailure('load_students', `未加载到班级学生，无法${isSingle ? '进行' : ''}${kind}`)
    await warmUp(call.session, `摄像头打开失败，无法${isSingle ? '进行' : ''}${kind}`)
    const found = isSingle ? await detection.runAiDetection(call) : await detection.runStableAiDetection(call)
    if (!found) throw new FlowFailure('ai_detection', isSingle ? '单张照片检测未返回有效结果' : '自适应多帧检测未返回有效结果')
    const answer = await submit(call, { review: true })
    source.stop()
    if (!answer.success) refuse(answer.message)
    await pause(1200)
  }

  async function sendPhoto({ session }: PicturedRollCall): Promise<void> {
    say('正在后台获取教室照片。')
    await warmUp(session, '摄像头打开失败，无法获取教室照片')
    const frame = await source.usableFrame(12_000, EVIDENCE_QUALITY)
    // The camera is let go: a teacher who sees the photo may ask for a roll call at once, which needs it.
    source.stop()
    if (!frame || frame.brightness < BLACK) throw new FlowFailure('snapshot', '摄像头画面仍为黑屏，已取消上传教室照片')
    const answer = await ask('smart-attendance-upload-snapshot', {
      sessionId: session.sessionId,
      classId: session.classId,
      imageBase64: await dataUrlOf(frame.picture),
      capturedAt: new Date().toISOString(),
      completeSnapshot: true,
    })
    if (!answer.success) throw new FlowFailure('snapshot', '拍照上传失败')
    await pause(800)
  }

  return async function run(call: PicturedRollCall): Promise<void> {
    const { sessionId, classId, snapshotOnly, singleFrameMode } = call.session
    try {
      await (snapshotOnly ? sendPhoto(call) : takeRoll(call))
    } catch (error) {
      console.warn('[smart-attendance] an automatic roll call has failed:', error)
      const general = snapshotOnly ? 'snapshot_flow' : singleFrameMode ? 'single_frame_flow' : 'auto_flow'
      const phase = error instanceof FlowFailure ? error.phase : general
      const failure = { sessionId, classId, phase, message: (error as Error).message }
      await ask('smart-attendance-report-failure', failure).catch((reason) => console.warn('[smart-attendance] not reported:', reason))
    }
    window.close()
  }
}

export const runsByItself = ({ autoMode, snapshotOnly }: SmartAttendanceSession) => autoMode || snapshotOnly
