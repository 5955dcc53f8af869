import { type CameraDevice, type CameraState, createCamera } from '../../../media/kit/camera'

const BUILT_IN = /integrated|built.?in|内置|集成|自带|facetime|easycamera|truevision|user.facing|front.camera|前置/i
const FOR_PAPER = /document|visualizer|展台|高拍|实物|扫描/i

/** The camera in the PC's own case, which looks at the class; one that looks at a desk is none. */
export const builtInCamera = (devices: readonly CameraDevice[]) =>
  devices.find(({ label }) => BUILT_IN.test(label) && !FOR_PAPER.test(label))

/** A small picture is enough beside an exam, and leaves the PC its strength. */
export const createExamCamera = (show: (state: CameraState) => void) =>
  createCamera({
    show,
    video: { width: { ideal: 640 }, height: { ideal: 360 }, frameRate: { ideal: 15, max: 24 }, facingMode: 'user' },
    prefer: builtInCamera,
    opened: '摄像头已开启 · 本机实时预览',
  })

export const isActive = ({ phase }: CameraState) => phase === 'opening' || phase === 'on'

/** What the camera does, in one line. */
export function cameraStatus({ phase, message, selectedDeviceId, stream, devices }: CameraState): string {
  const track = stream?.getVideoTracks()[0]
  const id = selectedDeviceId || track?.getSettings().deviceId
  const label = devices.find(({ deviceId }) => deviceId === id)?.label || track?.label
  return phase === 'on' && label ? `当前：${label}` : message || '摄像头已关闭'
}
