import { refuse } from '../../../desktop/shared/outcome'
import { type Camera, createCamera } from '../../../media/kit/camera'
import { normalizeCameraPreference } from '../../../media/shared/camera-preference'
import { surface } from '../../../page-kit/redraw'
import { createCaptureGate, createPageCaptureGate, fingerprint, movement, similarFingerprint } from '../../shared/capture-gates'
import type { PaperGradingStudent } from '../../shared/papers'
import { bridge, call, currentScope } from './bridge'
import { createCodeFinder } from './code-finder'
import { createGlance, type Glance } from './glance'
import { draw, isCapturing, isShown, methodNow, page, safe, session } from './state'

// The document camera, and what it sees: each paper that lies still is photographed by itself.

const LOOK_MS = 300
const WIDEST = 1600
const QUALITY = 0.88
const AFTER_FAILURE_MS = 2000
/** In grey levels. Light alone changes more. */
const SAME_PICTURE = 1
/** The camera may have found its focus since. */
const SEARCH_AGAIN_MS = 1500
const SMALL = { width: 48, height: 36 }
const PAPER = { width: 64, height: 48 }

export interface Shot {
  image: string
  /** By which the same paper is known again. */
  print?: Uint8Array
}

export interface EyeNeeds {
  take(shot: Shot): Promise<void>
  pause(): Promise<void>
}

const codeGate = createCaptureGate()
const seatGate = createPageCaptureGate()
const paperGate = createPageCaptureGate({
  ...{ stableFrames: 3, clearFrames: 2, threshold: 5, motionResetThreshold: 10 },
  ...{ exposureTolerance: 4, minChange: 7, minChangedFraction: 0.025 },
})
const findCode = createCodeFinder()
/** Codes that are no pupil's here. */
const strangers = new Set<string>()

let needs: EyeNeeds
let remembered = ''
let lastCode = ''
let lastSeatPrint: Uint8Array | undefined
let isRetake = false
/** Of each pupil, the photo that was taken last in this collection. */
const prints = new Map<string, Uint8Array>()
let notBefore = 0
let isLooking = false
let timer: ReturnType<typeof setInterval> | undefined
let glance: Glance | undefined

export const camera: Camera = createCamera({
  show(state) {
    const wasOn = page.camera?.phase === 'on'
    page.camera = state
    const isOn = state.phase === 'on'
    if (isOn !== wasOn) {
      clearInterval(timer)
      timer = isOn ? setInterval(() => void look(), LOOK_MS) : undefined
      glance?.close()
      glance = isOn && state.stream ? createGlance(state.stream) : undefined
      forgetStand()
    }
    draw()
  },
  video: { width: { ideal: 1920 }, height: { ideal: 1080 } },
  prefer: (devices) => devices.find(({ deviceId }) => deviceId === remembered),
  readLock: async () => normalizeCameraPreference(await bridge.cameraLock()),
  // Who hides the page stops the camera too, and `maybePreview` knows whether it comes back by itself.
  sight: { isSeen: isShown, follow: () => () => {} },
})

export function startEye(given: EyeNeeds): void {
  needs = given
}
export function rememberCamera(deviceId: string): void {
  remembered = deviceId
}
export const chosenCamera = () => page.camera?.selectedDeviceId || remembered

/** Opens the camera where nobody could mind. */
export function maybePreview(): void {
  const isWanted = page.mayPreview && isShown() && page.context && page.panel === 'capture' && !page.isActing
  if (isWanted && session()?.status !== 'closing') void camera.start()
}

/** What lies there now is the next thing that the gates see. */
export function forgetStand(): void {
  codeGate.reset()
  seatGate.reset()
  paperGate.reset()
  lastCode = ''
  searched = undefined
  page.identity = { ...page.identity, qrData: '', student: null }
}

/**
 * A new collection: papers of the last one mean nothing. One that goes on knows its empty stand: a paper that lies there by
 * now would be taken for it, and the stand without it for the next pupil's paper.
 */
export function beginCollection(isNew: boolean): void {
  codeGate.reset()
  if (!isNew) return
  seatGate.reset()
  prints.clear()
  strangers.clear()
  lastSeatPrint = undefined
  isRetake = false
}
export const pauseLooking = () => codeGate.reset()
export function allowRetake(isAllowed: boolean): void {
  isRetake = isAllowed
}
export function learnStandAnew(): void {
  seatGate.reset()
  paperGate.reset()
  lastSeatPrint = undefined
}

/** Once a photo is safe. */
export function noteTaken(student: PaperGradingStudent | null, print: Uint8Array | undefined, isManual: boolean): void {
  if (print && student) {
    prints.set(student.id, print)
    lastSeatPrint = print
  }
  isRetake = false
  if (isManual) paperGate.hold()
}

function video(): HTMLVideoElement | null {
  const shown = document.querySelector<HTMLVideoElement>('.camera-picture')
  return shown && shown.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA && shown.videoWidth > 0 ? shown : null
}

const photoSurface = surface({ width: 1, height: 1 }, { willReadFrequently: true })
const smallSurface = surface(PAPER, { willReadFrequently: true })

function photograph(shown: HTMLVideoElement): OffscreenCanvas {
  const { canvas, context } = photoSurface
  const scale = Math.min(1, WIDEST / shown.videoWidth)
  const [width, height] = [Math.round(shown.videoWidth * scale), Math.round(shown.videoHeight * scale)]
  if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
  context.drawImage(shown, 0, 0, width, height)
  return canvas
}

function greys(picture: CanvasImageSource, { width, height }: typeof SMALL): Uint8Array {
  const { context } = smallSurface
  context.drawImage(picture, 0, 0, width, height)
  const { data } = context.getImageData(0, 0, width, height)
  return Uint8Array.from(
    { length: width * height },
    (_, at) => ((data[at * 4] ?? 0) + (data[at * 4 + 1] ?? 0) + (data[at * 4 + 2] ?? 0)) / 3,
  )
}

export async function encode(canvas: OffscreenCanvas): Promise<string> {
  const blob = await canvas.convertToBlob({ type: 'image/jpeg', quality: QUALITY })
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(blob)
  })
}

/** The picture as it is now. */
export async function shoot(): Promise<Shot> {
  const shown = video() ?? refuse('摄像头尚未准备好')
  const photo = photograph(shown)
  return { image: await encode(photo), print: fingerprint(greys(photo, SMALL)) }
}

/** Whose code it is; nothing where the camera has closed meanwhile. */
export async function match(raw: string): Promise<PaperGradingStudent | null> {
  const [stream, scope] = [page.camera?.stream, currentScope()]
  const student = await call('identify', { qrData: raw }).catch((error) => {
    strangers.add(raw)
    searched = undefined
    throw error
  })
  if (page.camera?.stream !== stream || currentScope() !== scope) return null
  page.identity = { qrData: raw, student, studentId: student.id, isConfirmed: false }
  say(`已识别：${student.name}${student.seatNumber ? ` · ${student.seatNumber}号` : ''}`)
  return student
}

export const readCode = (photo: OffscreenCanvas) => findCode(photo, strangers)

function say(title: string, hint = page.scan.hint): void {
  if (page.scan.title === title && page.scan.hint === hint) return
  page.scan = { title, hint }
  draw()
}

async function look(): Promise<void> {
  const shown = video()
  const isIdle = !isShown() || page.isSending || page.isActing || page.panel !== 'capture' || performance.now() < notBefore
  if (isLooking || isIdle || !shown) return
  isLooking = true
  try {
    const method = methodNow()
    if (method === 'paper') await lookForPaper(shown)
    else if (isCapturing()) await (method === 'seat' ? lookForSeat(shown) : lookForCode(shown))
    else if (isFree() && method === 'seat') say('按座号依次收取', '先清空展台，再点击启动')
    else if (isFree()) say('二维码自动匹配', '点击启动后放作业')
  } catch (error) {
    safe(() => {
      throw error
    })
  } finally {
    isLooking = false
  }
}

/** Nothing is being collected, not even paused. */
const isFree = () => !session() || session()?.status === 'finished'

/** Enough to see whether anything moves. */
const glimpse = async (shown: HTMLVideoElement, size: typeof SMALL) => (await glance?.look(size)) ?? greys(shown, size)

const PAPER_HINTS: Readonly<Record<string, string>> = {
  calibrating: '请保持空展台，正在标定背景',
  empty: '请放上作业',
  clearing: '展台留空片刻，等待下一份',
  remove: '本份已拍，请先取走作业',
  moving: '画面晃动较大，稍稳后自动拍照',
}

async function lookForPaper(shown: HTMLVideoElement): Promise<void> {
  const { capture, state } = paperGate.sample(await glimpse(shown, PAPER), { preview: !isCapturing() })
  if (!isCapturing()) {
    if (isFree()) say('按份自动拍照', state === 'empty' ? '空展台已就绪，点击启动后放作业' : '启动前请保持展台空置')
    return
  }
  const shots = page.progress?.stats?.shots ?? 0
  say(state === 'remove' ? `已拍 ${shots} 份作业` : `等待收取第 ${shots + 1} 份作业`, PAPER_HINTS[state] ?? '正在等待清晰画面')
  if (capture) await take({ image: await encode(photograph(shown)) })
}

const SEAT_HINTS: Readonly<Record<string, string>> = {
  ...PAPER_HINTS,
  empty: '请放上当前学生的作业',
  remove: '本份已拍，请取走后再放下一份',
  moving: '请放稳，正在准备拍照',
}

/** Whose code lies there. Without one it is the paper of whom it is expected from. */
async function ownerOf(photo: OffscreenCanvas, expected: PaperGradingStudent): Promise<PaperGradingStudent | null> {
  for (let code = await readCode(photo); code && !strangers.has(code); code = await readCode(photo)) {
    const student = await match(code).catch(() => undefined)
    if (student !== undefined) return student
  }
  return expected
}

async function lookForSeat(shown: HTMLVideoElement): Promise<void> {
  const next = page.progress?.collection?.nextStudent
  if (!next) return say('已到名单末尾，可结束收取或重拍上一份', '')
  const { capture, state } = seatGate.sample(await glimpse(shown, SMALL))
  say(`${next.seatNumber}号 ${next.name}`, SEAT_HINTS[state] ?? '请放稳，正在准备拍照')
  if (!capture) return
  const photo = photograph(shown)
  const print = fingerprint(greys(photo, SMALL))
  const image = await encode(photo)
  const student = await ownerOf(photo, next)
  if (!student) return
  if (student.id !== next.id) return stop('二维码学生与当前座号不一致，已暂停，请核对顺序或改用二维码模式。')
  if (!isRetake && similarFingerprint(print, lastSeatPrint))
    return stop('画面疑似上一份，已暂停以免串座号。请核对学生后继续，或手动补拍确认。')
  await take({ image, print })
}

/** What was searched last. The same picture holds the same code, and a search costs more than all else here. */
let searched: { grey: Uint8Array; at: number } | undefined

async function codeIn(shown: HTMLVideoElement, grey: Uint8Array): Promise<string> {
  const now = performance.now()
  if (searched && movement(grey, searched.grey) < SAME_PICTURE && now - searched.at < SEARCH_AGAIN_MS) return lastCode
  searched = { grey, at: now }
  return readCode(photograph(shown))
}

async function lookForCode(shown: HTMLVideoElement): Promise<void> {
  const grey = await glimpse(shown, SMALL)
  const code = await codeIn(shown, grey)
  if (code !== lastCode) {
    lastCode = code
    page.identity = { ...page.identity, qrData: '', student: null }
    if (code) {
      try {
        await match(code)
      } catch (error) {
        return say((error as Error).message, '请换一份，或在“更多设置”里手动确认学生')
      }
    }
  }
  if (!code) say('等待下一名学生放上作业', '将作业上的二维码朝上放稳')
  const { student } = page.identity
  if (!codeGate.sample(grey, student ? code : '') || !student) return
  const photo = photograph(shown)
  const print = fingerprint(greys(photo, SMALL))
  const isKnown = page.progress?.stats?.students.some((entry) => entry.student?.id === student.id)
  if (isKnown || similarFingerprint(print, prints.get(student.id)))
    return say(`${student.name} 已收取`, '该学生本次已收取，请换下一份；需要重拍请点手动补拍')
  await take({ image: await encode(photo), print })
}

/** One failure must not come again at each look. */
async function take(shot: Shot): Promise<void> {
  // Somebody has paused or ended the collection since.
  if (!isCapturing() || page.isActing) return
  try {
    await needs.take(shot)
  } catch (error) {
    notBefore = performance.now() + AFTER_FAILURE_MS
    await needs.pause().catch(() => {})
    throw error
  }
}

async function stop(why: string): Promise<void> {
  await needs.pause()
  refuse(why)
}
