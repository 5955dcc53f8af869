import assert from 'node:assert/strict'
import { type TestContext, test } from 'node:test'
import type { Outcome } from '../../desktop/shared/outcome'
import type { CameraOptions, CameraState } from './camera'

class Track extends EventTarget {
  readyState = 'live'
  constructor(readonly deviceId: string) {
    super()
  }
  getSettings = () => ({ deviceId: this.deviceId })
  stop() {
    this.readyState = 'ended'
  }
  pullOut() {
    this.stop()
    this.dispatchEvent(new Event('ended'))
  }
}

/** A PC with cameras, whose names are known only after one was opened. */
function createPc(...cameras: string[]) {
  const tracks: Track[] = []
  let named = false
  const pc = {
    cameras,
    tracks,
    /** Set to make opening fail or wait. */
    before: async (_constraints: MediaStreamConstraints): Promise<void> => {},
    open: () => tracks.filter(({ readyState }) => readyState === 'live').map(({ deviceId }) => deviceId),
  }
  const mediaDevices = Object.assign(new EventTarget(), {
    enumerateDevices: async () =>
      pc.cameras.map((label) => ({ kind: 'videoinput', deviceId: `id of ${label}`, label: named ? label : '' })),
    async getUserMedia(constraints: MediaStreamConstraints) {
      await pc.before(constraints)
      const { deviceId } = constraints.video as { deviceId?: { exact: string } }
      const track = new Track(deviceId?.exact ?? `id of ${pc.cameras[0]}`)
      tracks.push(track)
      named = true
      return { getTracks: () => [track], getVideoTracks: () => [track] }
    },
  })
  return { ...pc, pc, mediaDevices: mediaDevices as unknown as MediaDevices }
}

/** A page that is seen until somebody hides it. */
function createPageSight() {
  const page = { isSeen: true, changed: () => {} }
  const follow = (changed: () => void) => {
    page.changed = changed
    return () => {}
  }
  return {
    sight: { isSeen: () => page.isSeen, follow },
    async see(isSeen: boolean) {
      Object.assign(page, { isSeen }).changed()
      await new Promise(setImmediate)
    },
  }
}

async function openCamera(context: TestContext, mediaDevices: MediaDevices, options: Partial<CameraOptions> = {}) {
  context.mock.method(console, 'warn', () => {})
  Object.assign(globalThis, { window: new EventTarget() })
  const { createCamera } = await import('./camera')
  const shown: CameraState[] = []
  const camera = createCamera({
    show: (state) => void shown.push(state),
    video: { width: 640, facingMode: 'user' },
    mediaDevices,
    readLock: async () => undefined,
    sight: createPageSight().sight,
    ...options,
  })
  return { camera, told: () => shown.map(({ phase, message }) => (message ? `${phase}: ${message}` : phase)) }
}

const failure = (name: string) => Object.assign(new Error('refused by the system'), { name })

test('a camera whose name tells only after opening that it is the better one takes the place of the first', async (context) => {
  const { mediaDevices, open } = createPc('展台', 'Integrated Camera')
  const { camera, told } = await openCamera(context, mediaDevices, {
    prefer: (devices) => devices.find(({ label }) => label.startsWith('Integrated')),
  })
  void camera.start()
  // Whoever asks meanwhile waits for the same picture.
  await camera.start()
  assert.deepEqual(open(), ['id of Integrated Camera'])
  assert.deepEqual(told(), ['opening: 正在开启摄像头…', 'on: 摄像头已开启'])

  camera.select('id of 展台')
  camera.select('id of nothing')
  await new Promise(setImmediate)
  assert.deepEqual(open(), ['id of 展台'])
  camera.dispose()
  assert.deepEqual(open(), [])
})

test('a picture that comes after the camera was closed is given back and never shown', async (context) => {
  const { pc, mediaDevices, tracks, open } = createPc('教室')
  const { camera, told } = await openCamera(context, mediaDevices)
  let arrive = () => {}
  pc.before = () => new Promise((resolve) => (arrive = resolve))
  const starting = camera.start()
  await new Promise(setImmediate)
  camera.toggle()
  arrive()
  await starting
  assert.deepEqual([tracks.length, open(), camera.state().phase], [1, [], 'off'])
  assert.deepEqual(told(), ['opening: 正在开启摄像头…', 'off'])
})

test('a page films nobody while it is out of sight, and has its picture back with it, unless another one needs the camera', async (context) => {
  const { mediaDevices, open } = createPc('教室')
  const { sight, see } = createPageSight()
  let answer: Outcome = { success: true }
  const { camera, told } = await openCamera(context, mediaDevices, { sight, comeBack: async () => answer })
  await camera.start()
  await see(false)
  assert.deepEqual([open(), camera.state().phase, camera.state().isAway], [[], 'opening', true])
  await see(true)
  assert.deepEqual([open().length, camera.state().phase, camera.state().isAway], [1, 'on', false])

  await see(false)
  answer = { success: false, message: '摄像头正在被另一考勤会话使用' }
  await see(true)
  assert.deepEqual([open(), told().at(-1)], [[], 'error: 摄像头正在被另一考勤会话使用'])

  // What was closed by hand stays closed, and nothing is opened behind other windows.
  answer = { success: true }
  await camera.start()
  await see(false)
  camera.stop()
  await camera.start()
  await see(true)
  assert.deepEqual([open(), camera.state().phase], [[], 'off'])
})

test('a camera that is pulled out says so and lets the next one be opened', async (context) => {
  const { pc, mediaDevices, tracks, open } = createPc('教室', '讲台')
  const { camera, told } = await openCamera(context, mediaDevices)
  await camera.refreshDevices()
  camera.select('id of 讲台')
  await camera.start()
  pc.cameras = ['教室']
  mediaDevices.dispatchEvent(new Event('devicechange'))
  await new Promise(setImmediate)
  assert.equal(told().includes('off: 所选摄像头已断开，请重新选择。'), true)
  assert.equal(camera.state().selectedDeviceId, '')

  await camera.start()
  assert.deepEqual(open(), ['id of 教室'])
  tracks.at(-1)?.pullOut()
  assert.equal(told().at(-1), 'off: 摄像头连接已断开，请重新开启。')
})

test('a camera fixed in the settings is the only one that is opened, and its failure names it', async (context) => {
  const { pc, mediaDevices, open } = createPc('教室', '展台')
  const lock = { deviceId: 'id of 展台', label: '展台' }
  const { camera } = await openCamera(context, mediaDevices, { readLock: async () => lock })
  const asked: MediaStreamConstraints[] = []
  pc.before = async (constraints) => void asked.push(constraints)
  await camera.start()
  camera.select('id of 教室')
  assert.deepEqual([open(), camera.state().selectedDeviceId], [['id of 展台'], 'id of 展台'])
  assert.deepEqual(asked, [{ audio: false, video: { width: 640, deviceId: { exact: 'id of 展台' } } }])

  camera.stop()
  for (const [name, reason] of [
    ['NotFoundError', '未连接'],
    ['NotReadableError', '暂不可用，可能正被占用'],
    ['AbortError', '无法开启'],
  ] as const) {
    pc.before = async () => {
      throw failure(name)
    }
    await camera.start()
    const message = `已锁定的摄像头「展台」${reason}。请检查设备，或在设置中心更改摄像头。`
    assert.deepEqual([camera.state().phase, camera.state().message], ['error', message])
  }
})

test('without a camera, and without the right to one, people are told what to do', async (context) => {
  const { pc, mediaDevices } = createPc()
  const { camera } = await openCamera(context, mediaDevices)
  for (const [name, message] of [
    ['NotAllowedError', '摄像头权限未允许，请在系统中允许后重试。'],
    ['NotFoundError', '未找到摄像头，请连接摄像头后重试。'],
    ['NotReadableError', '摄像头暂不可用，可能正被其他程序占用。'],
    ['AbortError', '无法开启摄像头，请检查设备后重试。'],
  ] as const) {
    pc.before = async () => {
      throw failure(name)
    }
    await camera.start()
    assert.equal(camera.state().message, message)
  }
  const { camera: none } = await openCamera(context, {} as MediaDevices)
  await none.start()
  assert.equal(none.state().message, '当前环境无法访问摄像头，请使用桌面客户端。')
})
