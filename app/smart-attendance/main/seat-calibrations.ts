import type { Core } from '../../desktop/main/core'
import { told } from '../../desktop/main/told'
import { failure } from '../../desktop/shared/outcome'
import { text } from '../../desktop/shared/read'
import {
  type CalibrationPlace,
  cameraCalibrations,
  normalizeSmartAttendanceCalibration,
  type StoredCalibration,
  smartAttendanceCalibrationKey,
  smartAttendanceLayoutSignature,
} from '../shared/seat-calibration'

/** Keeps where the seats lie in the camera's picture. */
export function answerSeatCalibrations({ clock, channels, senders, settings }: Pick<Core, 'clock' | 'channels' | 'senders' | 'settings'>) {
  const attendance = senders.page('smart-attendance')

  channels.answer(
    'smart-attendance-get-seat-calibration',
    senders.page('smart-attendance', 'classroom-mode'),
    told((place) => {
      const stored = settings.get(cameraCalibrations)[smartAttendanceCalibrationKey(placeOf(place))]
      return { success: true, calibration: normalizeSmartAttendanceCalibration(stored, clock.now()) ?? null }
    }, '读取摄像头座位标定失败'),
  )

  channels.answer(
    'smart-attendance-save-seat-calibration',
    attendance,
    told((request) => {
      const calibration = normalizeSmartAttendanceCalibration(request.calibration, clock.now())
      if (!calibration) return failure('标定必须包含座位区域的四个角点')
      const { seatLayout, ...place } = placeOf(request)
      const stored: StoredCalibration = { ...calibration, ...place, layoutSignature: smartAttendanceLayoutSignature(seatLayout) }
      settings.set(cameraCalibrations, {
        ...settings.get(cameraCalibrations),
        [smartAttendanceCalibrationKey({ seatLayout, ...place })]: stored,
      })
      return { success: true, calibration: stored }
    }, '保存摄像头座位标定失败'),
  )

  channels.answer(
    'smart-attendance-delete-seat-calibration',
    attendance,
    told((place) => {
      const { [smartAttendanceCalibrationKey(placeOf(place))]: _removed, ...others } = settings.get(cameraCalibrations)
      settings.set(cameraCalibrations, others)
      return { success: true }
    }, '清除摄像头座位标定失败'),
  )
}

const placeOf = ({ schoolId, cameraId, seatLayout }: CalibrationPlace): CalibrationPlace => ({
  schoolId: text(schoolId),
  cameraId: text(cameraId),
  seatLayout,
})
