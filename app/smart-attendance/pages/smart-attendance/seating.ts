import { classToolData } from '../../../class-data/kit/class-tool-data'
import { ask } from '../../../page-kit/channels'
import { type CameraSeats, calibrate, readCameraSeats } from '../../shared/camera-seats'
import type { CalibrationInput } from '../../shared/seat-calibration'
import type { SmartAttendanceSession } from '../../shared/session'

export interface SeatingNeeds {
  session: () => SmartAttendanceSession
  cameraId: () => string
  say: (text: string) => void
}

/** Where the class sits, and where the camera sees the seats. */
export function createSeating({ session, cameraId, say }: SeatingNeeds) {
  let seats: CameraSeats | undefined
  const place = (seatLayout: CameraSeats) => ({ schoolId: session().schoolId, cameraId: cameraId(), seatLayout })

  async function read(forceRefresh = false): Promise<CameraSeats | undefined> {
    const { classId } = session()
    seats = undefined
    if (!classId) return undefined
    try {
      const answer = await classToolData.read('seatLayout', { classId, forceRefresh })
      const known = readCameraSeats(answer.success ? answer.data : undefined)
      if (typeof known === 'string') {
        say(known)
        return undefined
      }
      const stored = await ask('smart-attendance-get-seat-calibration', place(known))
      seats = calibrate(known, (stored.success && stored.calibration) || undefined)
      const size = `已加载座位表：${known.layout.rows}行${known.layout.cols}列`
      say(seats.cameraCalibration ? `${size}，已应用该摄像头的座位标定。` : `${size}；未标定时 AI 只返回人数，不推断具体学生。`)
    } catch (error) {
      say(`座位表加载失败，AI只返回人数：${(error as Error).message}`)
    }
    return seats
  }

  return {
    read,
    current: () => seats,

    async save(calibration: CalibrationInput): Promise<boolean> {
      if (!seats) return false
      const answer = await ask('smart-attendance-save-seat-calibration', { ...place(seats), calibration })
      if (!answer.success) {
        say(answer.message || '保存座位标定失败')
        return false
      }
      seats = calibrate(seats, answer.calibration)
      const count = answer.calibration.anchors.length
      say(`座位锚点已保存（${count} 个）。同一学校、同一摄像头、相同座位结构的其他班级可复用；移动摄像头或调整布局后需重新标定。`)
      return true
    },

    async clear(): Promise<void> {
      if (!seats) return
      const answer = await ask('smart-attendance-delete-seat-calibration', place(seats))
      if (answer.success) seats = calibrate(seats, undefined)
      say(answer.success ? '此摄像头与座位结构的标定已清除；AI将只返回人数，不推断具体学生。' : answer.message || '清除座位标定失败')
    },
  }
}

export type Seating = ReturnType<typeof createSeating>
