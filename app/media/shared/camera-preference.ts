import { readMode } from '../../desktop/shared/classroom-modes'
import { refuse } from '../../desktop/shared/outcome'
import { type Fields, fields, text } from '../../desktop/shared/read'
import { setting } from '../../desktop/shared/setting'

/** A camera that the settings centre has fixed for one use. */
export interface CameraPreference {
  deviceId: string
  /** Its name when it was chosen; may be empty. */
  label: string
}

/** What the classroom's cameras are used for, in the order of the settings centre, and the pages that do it. */
export const cameraUses = {
  watch: { label: '视频看班', pages: ['teacher-link'] },
  homeworkScan: { label: '扫码收作业', pages: ['homework'] },
  reading: { label: '早读', pages: [] },
  noon: { label: '午读', pages: [] },
  study: { label: '自习', pages: [] },
  attendance: { label: '智能考勤', pages: ['smart-attendance'] },
  grading: { label: 'AI 批改 / 展台收卷', pages: ['ai-grading'] },
  assistant: { label: 'AI 助手拍照', pages: ['ai-assistant'] },
  quiz: { label: '无线答题拍照', pages: ['quiz-full'] },
  exam: { label: '考试大屏预览', pages: ['exam-display'] },
  qrTest: { label: '二维码测试', pages: ['qr-test'] },
  personCount: { label: '人数检测测试', pages: ['person-count-test'] },
} as const satisfies Record<string, { label: string; pages: readonly string[] }>

export type CameraUse = keyof typeof cameraUses
export type CameraPreferences = Partial<Record<CameraUse, CameraPreference>>

/** The page of classroom sessions has a use for each of its modes. */
const SESSION_PAGE = 'classroom-mode'

const uses = Object.keys(cameraUses) as CameraUse[]
const pagesOf = (use: CameraUse): readonly string[] => cameraUses[use].pages

const isCameraUse = (name: string): name is CameraUse => uses.some((use) => use === name)

export const cameraPages = [...uses.flatMap(pagesOf), SESSION_PAGE]

/** The use of a page, by its name; `mode` counts for classroom sessions only. */
export function cameraUseOf(page: string, mode: unknown): CameraUse | undefined {
  if (page === SESSION_PAGE) return readMode(mode)
  return uses.find((use) => pagesOf(use).includes(page))
}

/** `default` is no camera but whichever the system prefers at the moment. */
export function normalizeCameraPreference(value: unknown): CameraPreference | undefined {
  const { deviceId, label } = fields(value)
  const id = typeof deviceId === 'string' ? deviceId.trim() : ''
  if (!id || id.length > 512 || id === 'default') return undefined
  return { deviceId: id, label: text(label).slice(0, 200) }
}

/** The cameras fixed on this PC. A use without one takes whichever camera suits it. */
export const lockedCameraDevices = setting<CameraPreferences>('lockedCameraDevices', (stored) => readPreferences(fields(stored)))

function readPreferences(stored: Fields): CameraPreferences {
  const preferences: CameraPreferences = {}
  for (const use of uses) {
    const preference = normalizeCameraPreference(stored[use])
    if (preference) preferences[use] = preference
  }
  return preferences
}

/** Returns `stored` with some changes; a use with null has no fixed camera any more. One bad entry refuses them all. */
export function changePreferences(stored: CameraPreferences, changes: unknown): CameraPreferences {
  if (fields(changes) !== changes) refuse('请提供有效的摄像头设置')
  const next = { ...stored }
  for (const [use, value] of Object.entries(changes as Fields)) {
    if (!isCameraUse(use)) refuse('未知的摄像头用途')
    const preference = normalizeCameraPreference(value)
    if (preference) next[use] = preference
    else if (value === null || value === undefined) delete next[use]
    else refuse('请选择有效的摄像头')
  }
  return next
}
