import { html, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { ref } from 'lit-html/directives/ref.js'
import { type Outcome, Refusal, refuse } from '../../desktop/shared/outcome'
import { ask, hasChannels } from '../../page-kit/channels'
import { type CameraPreference, normalizeCameraPreference } from '../shared/camera-preference'
import { closeStream } from './close-stream'
import { createSight, type Sight } from './sight'

// The classroom's cameras, for every page that opens one. Which camera a page may open is set in the settings centre.

const FIRST_PICTURE_MS = 5000

export interface CameraDevice {
  deviceId: string
  label: string
}

export interface CameraState {
  phase: 'off' | 'opening' | 'on' | 'error'
  /** Why the camera is in this phase, in words for people; may be empty. */
  message: string
  /** What failed, for those who look into it. */
  cause?: unknown
  stream: MediaStream | undefined
  devices: readonly CameraDevice[]
  /** Empty while the choice is left to the page. */
  selectedDeviceId: string
  /** Fixed in the settings centre: no other one is opened. */
  lock: CameraPreference | undefined
  /** Whether the camera is given back because nobody sees the page. The phase is `opening` until somebody does. */
  isAway: boolean
}

export interface CameraOptions {
  /** Hears of every change. */
  show(state: CameraState): void
  /** The size that is wanted, read at each start. The camera's id is added to it. */
  video: MediaTrackConstraints
  /** The mode of a classroom session, each of which may have a camera of its own. */
  mode?: () => string
  /** Which camera to take when nobody has chosen; the system's own choice where it finds none. */
  prefer?: (devices: readonly CameraDevice[]) => CameraDevice | undefined
  /** What is said once the picture is there. */
  opened?: string
  /** Asked before the camera is taken again after the page was out of sight. */
  comeBack?: () => Promise<Outcome>
  /** Tests bring cameras of their own, and say what is seen. */
  mediaDevices?: MediaDevices
  readLock?: () => Promise<CameraPreference | undefined>
  sight?: Sight
}

/** A camera that could not be opened though the settings centre wants this one; its message is for people. */
export class LockedCameraError extends Refusal {
  constructor(
    message: string,
    readonly cause: unknown,
  ) {
    super(message)
  }
}

const LOCKED_REASONS: Readonly<Record<string, string>> = {
  NotFoundError: '未连接',
  DevicesNotFoundError: '未连接',
  OverconstrainedError: '未连接或无法满足当前取流要求',
  NotAllowedError: '权限未允许',
  NotReadableError: '暂不可用，可能正被占用',
}
const DENIED = '摄像头权限未允许，请在系统中允许后重试。'
const MISSING = '未找到摄像头，请连接摄像头后重试。'
const TAKEN = '摄像头暂不可用，可能正被其他程序占用。'
const FAILURES: Readonly<Record<string, string>> = {
  NotAllowedError: DENIED,
  PermissionDeniedError: DENIED,
  SecurityError: DENIED,
  NotFoundError: MISSING,
  DevicesNotFoundError: MISSING,
  NotReadableError: TAKEN,
  TrackStartError: TAKEN,
}

/** Why a camera did not open, and what to do about it. */
export function cameraMessage(error: unknown): string {
  const { name, message } = error as Error
  return error instanceof LockedCameraError ? message : (FAILURES[name] ?? '无法开启摄像头，请检查设备后重试。')
}

/** The camera fixed for what this page does. */
export const readCameraLock = async (mode?: string) =>
  hasChannels ? normalizeCameraPreference(await ask('get-camera-preference', mode)) : undefined

/** The cameras of this PC. Their names are known only once one of them has been opened. */
export async function listCameras(mediaDevices: MediaDevices = navigator.mediaDevices): Promise<CameraDevice[]> {
  const cameras = (await mediaDevices.enumerateDevices()).filter(({ kind, deviceId }) => kind === 'videoinput' && deviceId)
  return cameras.map(({ deviceId, label }, index) => ({ deviceId, label: label || `摄像头 ${index + 1}` }))
}

/** Opens a camera for a moment; pages that show its picture use `createCamera`. Where a locked camera fails, no other one is opened. */
export async function openCameraStream(
  constraints: MediaStreamConstraints,
  lock: CameraPreference | undefined,
  mediaDevices: MediaDevices = navigator.mediaDevices,
): Promise<MediaStream> {
  if (!lock) return mediaDevices.getUserMedia(constraints)
  const { facingMode: _anySide, ...video } = typeof constraints.video === 'object' ? constraints.video : {}
  try {
    return await mediaDevices.getUserMedia({ ...constraints, video: { ...video, deviceId: { exact: lock.deviceId } } })
  } catch (error) {
    const reason = LOCKED_REASONS[(error as Error).name] ?? '无法开启'
    const text = `已锁定的摄像头「${lock.label || '指定摄像头'}」${reason}。请检查设备，或在设置中心更改摄像头。`
    throw new LockedCameraError(text, error)
  }
}

export type Camera = ReturnType<typeof createCamera>

/**
 * One page's camera: chosen, opened, watched over and given back. Whatever comes too late, because the camera was
 * closed or started anew meanwhile, is closed at once and not reported.
 */
export function createCamera(options: CameraOptions) {
  const { show, mode, prefer = () => undefined, opened = '摄像头已开启' } = options
  const { mediaDevices = navigator.mediaDevices, readLock = () => readCameraLock(mode?.()), sight = createSight() } = options
  const { comeBack = async () => ({ success: true as const }) } = options
  let phase: CameraState['phase'] = 'off'
  let message = ''
  let cause: unknown
  let stream: MediaStream | undefined
  let devices: readonly CameraDevice[] = []
  let chosen = ''
  let lock: CameraPreference | undefined
  /** Rises with each start and stop. */
  let revision = 0
  let opening: Promise<void> = Promise.resolve()
  let disposed = false
  let isAway = false

  const state = (): CameraState => {
    return { phase, message, cause, stream, devices, selectedDeviceId: lock?.deviceId ?? chosen, lock, isAway }
  }
  const isActive = () => phase === 'opening' || phase === 'on'

  function become(next: CameraState['phase'], text: string, live?: MediaStream, failure?: unknown) {
    phase = next
    message = text
    cause = failure
    stream = live
    show(state())
  }

  /** Opens the camera. Whoever asks while it opens waits for the same opening. */
  function start(): Promise<void> {
    if (!disposed && !isActive()) opening = open()
    return opening
  }

  async function open(): Promise<void> {
    if (!mediaDevices?.getUserMedia) return become('error', '当前环境无法访问摄像头，请使用桌面客户端。')
    if (!sight.isSeen()) return become('off', '此页面不在屏幕上，请打开后再开启摄像头。')
    const ticket = ++revision
    become('opening', '正在开启摄像头…')
    let fresh: MediaStream | undefined
    const take = async (target: string) => {
      const device = target ? { deviceId: { exact: target } } : undefined
      fresh = await openCameraStream({ audio: false, video: { ...options.video, ...device } }, lock, mediaDevices)
    }
    const isLate = () => ticket !== revision
    try {
      lock = await readLock()
      await readDevices()
      if (isLate()) return
      const target = lock?.deviceId || chosen || prefer(devices)?.deviceId || ''
      await take(target)
      // Only now are the cameras' names known, which may show that a better one is there.
      if (!isLate()) await readDevices()
      const better = lock || chosen ? undefined : prefer(devices)?.deviceId
      if (!isLate() && better && better !== target && better !== deviceOf(fresh)) {
        closeStream(fresh)
        await take(better)
      }
      if (isLate()) return closeStream(fresh)
      become('on', opened, fresh)
      watch(fresh)
    } catch (error) {
      closeStream(fresh)
      if (isLate()) return
      console.warn('[camera] did not open:', error)
      become('error', cameraMessage(error), undefined, error)
    }
  }

  function watch(live: MediaStream | undefined) {
    const end = () => live === stream && stop('摄像头连接已断开，请重新开启。')
    for (const track of live?.getVideoTracks() ?? []) {
      track.addEventListener('ended', end, { once: true })
      // The camera may have been pulled out while the cameras were listed.
      if (track.readyState === 'ended') end()
    }
  }

  /** Lets the camera go while the page is out of sight: nobody would know that the class is filmed, and others may need it. */
  async function followSight(): Promise<void> {
    if (sight.isSeen() === !isAway) return
    if (!isAway) {
      if (!isActive()) return
      revision += 1
      isAway = true
      const old = stream
      become('opening', '摄像头已暂停，回到此页面后继续。')
      closeStream(old)
      return
    }
    const ticket = ++revision
    const allowed = await comeBack()
    if (ticket !== revision || !isAway) return
    isAway = false
    if (!allowed.success) return become('error', allowed.message)
    phase = 'off'
    await start()
  }

  function stop(reason = ''): void {
    revision += 1
    isAway = false
    const old = stream
    become('off', reason)
    closeStream(old)
  }

  /** An old list is better than none: a camera can be opened without any. */
  async function readDevices(): Promise<void> {
    try {
      const found = await listCameras(mediaDevices)
      if (disposed) return
      devices = found
      if (!chosen || found.some(({ deviceId }) => deviceId === chosen)) return
      chosen = ''
      if (stream && !lock) stop('所选摄像头已断开，请重新选择。')
    } catch (error) {
      console.warn('[camera] no list of cameras:', error)
    }
  }

  async function refreshDevices(): Promise<void> {
    if (disposed) return
    try {
      lock = await readLock()
    } catch (error) {
      console.warn('[camera] the fixed camera is not known:', error)
    }
    await readDevices()
    if (!disposed) show(state())
  }

  mediaDevices?.addEventListener?.('devicechange', refreshDevices)
  const stopFollowing = sight.follow(() => void followSight())

  return {
    state,
    start,
    /** `reason` is shown. */
    stop,
    toggle: () => (isActive() ? stop() : void start()),
    /** An empty id leaves the choice to the page. */
    select(deviceId: string): void {
      if (disposed || lock || deviceId === chosen) return
      if (deviceId && !devices.some((device) => device.deviceId === deviceId)) return
      chosen = deviceId
      if (isActive()) {
        stop()
        void start()
      } else show(state())
    },
    refreshDevices,
    /** Gives the camera back for good. */
    dispose(): void {
      if (disposed) return
      disposed = true
      mediaDevices?.removeEventListener?.('devicechange', refreshDevices)
      stopFollowing()
      stop()
    },
  }
}

/** The live picture, which begins to move by itself. */
export function cameraPicture({ stream }: CameraState, stop: Camera['stop']): TemplateResult {
  const play = (video?: Element) => {
    if (!(video instanceof HTMLVideoElement) || video.srcObject === (stream ?? null)) return
    video.srcObject = stream ?? null
    // A picture that was taken away meanwhile has not failed.
    if (stream) video.play().catch(() => video.isConnected && video.srcObject === stream && stop('无法显示摄像头画面，请重新开启。'))
  }
  return html`<video class="camera-picture" muted playsinline ${ref(play)}></video>`
}

/** Waits for the first picture of a camera that has only just been opened, so that nobody is refused for pressing at once. */
export async function firstPicture(video: HTMLVideoElement | null): Promise<HTMLVideoElement> {
  if (!video) refuse('摄像头尚未准备好')
  if (video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) {
    await new Promise<unknown>((resolve) => {
      video.addEventListener('loadeddata', resolve, { once: true })
      setTimeout(resolve, FIRST_PICTURE_MS)
    })
  }
  if (!video.videoWidth) refuse('摄像头尚未准备好')
  return video
}

const deviceOf = (stream: MediaStream | undefined) => stream?.getVideoTracks()[0]?.getSettings().deviceId

/** The list to choose a camera from. One that is fixed in the settings centre is shown, and cannot be changed here. */
export function cameraChoice(
  { devices, selectedDeviceId, lock }: CameraState,
  select: Camera['select'],
  automatic = '自动选择',
): TemplateResult {
  const known = devices.some(({ deviceId }) => deviceId === selectedDeviceId)
  const all = lock && !known ? [...devices, { ...lock, label: lock.label || '已锁定摄像头' }] : devices
  return html`
    <select class="input camera-choice" aria-label="选择摄像头" ?disabled=${!!lock}
      title=${lock ? '此功能的摄像头已在设置中心锁定' : ''}
      @change=${({ target }: Event) => select((target as HTMLSelectElement).value)}>
      <option value="" .selected=${live(!selectedDeviceId)}>${automatic}</option>
      ${all.map(({ deviceId, label }) => html`<option value=${deviceId} .selected=${live(deviceId === selectedDeviceId)}>${label}</option>`)}
    </select>`
}
