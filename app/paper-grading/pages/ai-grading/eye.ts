import { Refusal, refuse, textForPeople } from '../../../desktop/shared/outcome'
import { type Camera, type CameraState, createCamera } from '../../../media/kit/camera'
import { normalizeCameraPreference } from '../../../media/shared/camera-preference'
import { surface } from '../../../page-kit/redraw'
import {
  createCaptureGate,
  createPageCaptureGate,
  fingerprint,
  movement,
  type PageGateState,
  similarFingerprint,
} from '../../shared/capture-gates'
import { NOBODYS_CODE, type PaperGradingStudent } from '../../shared/papers'
import { bridge } from './bridge'
import { createGlance, type Glance } from './glance'
import { blankPhoto, encode, forgetStrangers, identify, isSaid, onePhoto, ownerBy, ownerOn, type Photo, readCode } from './photo'
import { draw, isCapturing, isShown, methodNow, noWord, page, safe, session } from './state'

// The document camera, and what it sees: each paper that lies still is photographed by itself.

const LOOK_MS = 300
const WIDEST = 1600
const AFTER_FAILURE_MS = 2000
/** A camera that has opened may take that long to show things as they are. */
const FIRST_PICTURE_MS = 1500
/** In grey levels. Light alone changes more. */
const SAME_PICTURE = 1
/** From there on something has moved, and another sheet may have come. */
const MOVED = 3
/** As long as nobody looked, one may have come too. */
const UNSEEN_MS = 2000
/** The camera may have found its focus since. */
const SEARCH_AGAIN_MS = 1500
/** The school may have been away. */
const ASK_AGAIN_MS = 8000
/** Known codes are found sooner, and need not wait for the next look. */
const AT_ONCE_MS = 150
const SMALL = { width: 48, height: 36 }
const PAPER = { width: 64, height: 48 }

export interface EyeNeeds {
  /** Brings a photo to the disk. */
  send(photo: Photo): Promise<void>
  pause(): Promise<void>
}

/** Says that it is not certain whose paper lies there, so that it is not photographed by itself. */
class Doubt extends Refusal {}

const codeGate = createCaptureGate()
const seatGate = createPageCaptureGate()
const paperGate = createPageCaptureGate({
  ...{ stableFrames: 3, clearFrames: 2, threshold: 5, motionResetThreshold: 10 },
  ...{ exposureTolerance: 4, minChange: 7, minChangedFraction: 0.025 },
})
const standGates = [seatGate, paperGate]

let needs: EyeNeeds
let remembered = ''
/** The camera whose empty stand is known. */
let standCamera: string | undefined
/** What the stand looked like last. */
let standState: PageGateState | undefined
/** The hint to clear the stand was shown. */
let isAsked = false
let lastSeatPrint: Uint8Array | undefined
let isRetake = false
/** Of each pupil, the photo that was taken last in this collection. */
const prints = new Map<string, Uint8Array>()
let notBefore = 0
let isLooking = false
let timer: ReturnType<typeof setInterval> | undefined
let glance: Glance | undefined

const wait = (ms: number) => new Promise<undefined>((resolve) => setTimeout(resolve, ms))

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
      forgetSheet()
      standState = undefined
      if (isOn) knowStandAgain(state)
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

// ---- The empty stand

/** The same camera still knows it. What lies there now has come while nobody looked. */
function knowStandAgain({ stream, devices, selectedDeviceId }: CameraState): void {
  const id = stream?.getVideoTracks()[0]?.getSettings().deviceId
  const now = devices.some(({ deviceId }) => deviceId === id) ? id : selectedDeviceId
  for (const gate of standGates) {
    if (now === standCamera) gate.distrust()
    else gate.reset()
  }
  standCamera = now
}

export function learnStandAnew(): void {
  for (const gate of standGates) gate.reset()
  lastSeatPrint = undefined
}

/** A sheet that was forgotten there would be taken for the stand. Whoever starts again knows better. */
export async function askForEmptyStand(): Promise<void> {
  await seeStand()
  const isCovered = standState === 'preview' && methodNow() !== 'qr'
  const mustAsk = isCovered && !isAsked
  isAsked = mustAsk
  if (mustAsk) refuse('展台上好像还有作业，请先清空展台，再点击启动')
}

/** Whether anything lies there at this moment, as far as the empty stand is known. */
async function seeStand(): Promise<void> {
  const [gate, size] = methodNow() === 'seat' ? [seatGate, SMALL] : [paperGate, PAPER]
  // The first pictures of a camera may be dark.
  const until = performance.now() + (standState ? 0 : FIRST_PICTURE_MS)
  for (;;) {
    const frame = await Promise.race([glance?.look(size), wait(FIRST_PICTURE_MS)])
    if (!frame) return
    standState = gate.sample(frame, { preview: true }).state
    if (standState !== 'preview' || performance.now() >= until) return
    await wait(AT_ONCE_MS)
  }
}

/**
 * A new collection learns the stand from what lies there at the press, and papers of the last one mean nothing. One that goes
 * on knows both, and so does one for which nobody was asked to clear the stand.
 */
export function beginCollection(isNew: boolean, isStandCleared = true): void {
  codeGate.reset()
  page.trouble = undefined
  for (const gate of standGates) {
    if ((isNew && isStandCleared) || !gate.knowsStand()) gate.learn()
    else if (isNew) gate.distrust()
  }
  if (!isNew) return
  prints.clear()
  forgetStrangers()
  lastSeatPrint = undefined
  isRetake = false
}
export const pauseLooking = () => codeGate.reset()

/** Call when it is another pupil's turn: the sheet that lies there was laid down for the one before. */
export function turnChanged({ isRetaken = false } = {}): void {
  isRetake = isRetaken
  seatGate.distrust()
}

/** Forgets the codes read so far when another class may be logged in. */
export function forgetPupils(): void {
  forgetSheet()
  forgetStrangers()
}

/** Once a photo is safe. */
export function noteTaken(student: PaperGradingStudent | null, print: Uint8Array | undefined): void {
  if (print && student) {
    prints.set(student.id, print)
    lastSeatPrint = print
  }
  isRetake = false
}

// ---- Pictures

function video(): HTMLVideoElement | null {
  const shown = document.querySelector<HTMLVideoElement>('.camera-picture')
  return shown && shown.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA && shown.videoWidth > 0 ? shown : null
}

/** Only to look for codes: a photo that is kept has pixels of its own. */
const lookSurface = blankPhoto({ width: 1, height: 1 })
const smallSurface = surface(PAPER, { willReadFrequently: true })

function photograph(shown: HTMLVideoElement, reused?: typeof lookSurface): OffscreenCanvas {
  const scale = Math.min(1, WIDEST / shown.videoWidth)
  const size = { width: Math.round(shown.videoWidth * scale), height: Math.round(shown.videoHeight * scale) }
  const { canvas, context } = reused ?? blankPhoto(size)
  if (canvas.width !== size.width || canvas.height !== size.height) Object.assign(canvas, size)
  context.drawImage(shown, 0, 0, size.width, size.height)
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

/** The picture as it is now. */
export const photographNow = () => photograph(video() ?? refuse('摄像头尚未准备好'))
export const isRecognized = () => !!sheet?.student

/** Enough to see whether anything moves. */
const glimpse = async (shown: HTMLVideoElement, size: typeof SMALL) => (await glance?.look(size)) ?? greys(shown, size)

function say(title: string, hint = page.scan.hint): void {
  if (page.scan.title === title && page.scan.hint === hint) return
  page.scan = { title, hint }
  draw()
}

// ---- Looking

async function look(): Promise<void> {
  const shown = video()
  const isIdle = !isShown() || page.isSending || page.isActing || page.panel !== 'capture' || performance.now() < notBefore
  if (isLooking || isIdle || !shown) return
  isLooking = true
  try {
    const method = methodNow()
    if (method === 'paper') await lookForPaper(shown)
    else if (method === 'seat') await lookForSeat(shown)
    else if (isCapturing()) await lookForCode(shown)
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
const nextStudent = () => page.progress?.collection?.nextStudent

const READY_HINT = '空展台已就绪，点击启动后放作业'
const PAPER_HINTS: Readonly<Record<string, string>> = {
  calibrating: '请保持空展台，正在标定背景',
  empty: '请放上作业',
  clearing: '展台留空片刻，等待下一份',
  remove: '本份已拍，请先取走作业',
  unclear: '请先清空展台，再放下一份作业',
  moving: '画面晃动较大，稍稳后自动拍照',
}

async function lookForPaper(shown: HTMLVideoElement): Promise<void> {
  const frame = await glimpse(shown, PAPER)
  const { capture, state } = paperGate.sample(frame, { preview: !isCapturing() })
  standState = state
  if (!isCapturing()) {
    if (isFree()) say('按份自动拍照', state === 'empty' ? READY_HINT : '启动前请保持展台空置')
    else askForStand(paperGate)
    return
  }
  const shots = page.progress?.stats?.shots ?? 0
  say(state === 'remove' ? `已拍 ${shots} 份作业` : `等待收取第 ${shots + 1} 份作业`, PAPER_HINTS[state] ?? '正在等待清晰画面')
  if (!capture) return
  const photo = photograph(shown)
  await take(paperGate, async (sessionId) => ({ image: await encode(photo), sessionId, owner: {} }))
}

const OTHER_SEAT = '二维码学生与当前座号不一致，已暂停，请核对顺序或改用二维码模式。'
const SEAT_HINTS: Readonly<Record<string, string>> = {
  ...PAPER_HINTS,
  empty: '请放上当前学生的作业',
  remove: '本份已拍，请取走后再放下一份',
  unclear: '请取走重放，或手动补拍',
  moving: '请放稳，正在准备拍照',
}

async function lookForSeat(shown: HTMLVideoElement): Promise<void> {
  const frame = await glimpse(shown, SMALL)
  const next = nextStudent()
  const { capture, state } = seatGate.sample(frame, { preview: !isCapturing() || !next })
  standState = state
  if (!isCapturing()) {
    if (isFree()) say('按座号依次收取', state === 'empty' ? READY_HINT : '先清空展台，再点击启动')
    else askForStand(seatGate)
    return
  }
  if (!next) return say('已到名单末尾，可结束收取或重拍上一份', '')
  say(`${next.seatNumber}号 ${next.name}`, SEAT_HINTS[state] ?? '请放稳，正在准备拍照')
  if (!capture) return
  const photo = photograph(shown)
  await take(seatGate, async (sessionId) => {
    const print = fingerprint(greys(photo, SMALL))
    const owned = await ownerOn(photo).catch((error) => {
      throw new Doubt(`无法确定是谁的作业：${textForPeople(error) || '二维码无法核对'}`)
    })
    if (owned && owned.student.id !== next.id) throw new Doubt(OTHER_SEAT)
    if (!owned && !isRetake && similarFingerprint(print, lastSeatPrint))
      throw new Doubt('画面疑似上一份，已暂停以免串座号。请核对学生后继续，或手动补拍确认。')
    return { image: await encode(photo), print, sessionId, owner: turnOf(next) }
  })
}

/** By the order of the seats. Once it is somebody else's turn, the main process takes no such photo. */
const turnOf = ({ id }: PaperGradingStudent): Photo['owner'] => ({ qrData: '', studentId: id, identityConfirmed: true })

/** After the client has ended, nobody knows the empty stand. */
function askForStand(gate: typeof seatGate): void {
  if (gate.knowsStand() || page.trouble) return
  page.trouble = { title: '已暂停', hint: '请先清空展台，再继续收取' }
  draw()
}

/**
 * A sheet on the stand, from the moment at which its code was read until anything moves there. The next one is another object:
 * what the school answers late finds the one for which it was asked.
 */
interface Sheet {
  code: string
  /** As it was seen last. */
  grey: Uint8Array
  seenAt: number
  /** The picture in which its code was searched last, as small. */
  picture: Uint8Array
  student?: PaperGradingStudent
  /** Why nobody knows whose it is. */
  refusal?: string
  askedAt: number
}
let sheet: Sheet | undefined
/** What was searched last. The same picture holds the same code, and a search costs more than all else here. */
let searched: { grey: Uint8Array; at: number } | undefined
let lastCode = ''

/** What lies there now is the next thing that is seen. */
function forgetSheet(): void {
  codeGate.reset()
  sheet = searched = undefined
  lastCode = ''
}

const isStill = ({ seenAt }: Sheet, now: Uint8Array, before: Uint8Array, most = MOVED) =>
  performance.now() - seenAt < UNSEEN_MS && movement(now, before) < most

async function ask(own: Sheet): Promise<void> {
  own.askedAt = performance.now()
  try {
    own.student = (await identify(own.code)) ?? refuse(NOBODYS_CODE)
    own.refusal = undefined
  } catch (error) {
    own.refusal = textForPeople(error) || '二维码无法核对'
    // There may be another code beside a publisher's.
    searched = undefined
  }
}

async function lookForCode(shown: HTMLVideoElement): Promise<void> {
  const grey = await glimpse(shown, SMALL)
  const seenAt = performance.now()
  if (sheet && !isStill(sheet, grey, sheet.grey)) sheet = undefined
  if (sheet) Object.assign(sheet, { grey, seenAt })
  if (!searched || movement(grey, searched.grey) >= SAME_PICTURE || seenAt - searched.at >= SEARCH_AGAIN_MS) {
    searched = { grey, at: seenAt }
    const photo = photograph(shown, lookSurface)
    const picture = greys(photo, SMALL)
    const code = await readCode(photo)
    if (sheet) sheet.picture = picture
    if (code && code !== sheet?.code) {
      sheet = { code, grey, seenAt, picture, askedAt: 0 }
      // What a teacher has said was said of another one.
      if (code !== lastCode) page.word = noWord()
      lastCode = code
    }
  }
  const own = sheet
  if (!own) {
    codeGate.sample(grey, '')
    return say('等待下一名学生放上作业', '将作业上的二维码朝上放稳')
  }
  if (!own.student && (!own.askedAt || (own.refusal && seenAt - own.askedAt >= ASK_AGAIN_MS)))
    await Promise.race([ask(own), wait(AT_ONCE_MS)])
  const { code, student, refusal } = own
  const isDue = codeGate.sample(grey, student ? code : '')
  if (!student) return say(refusal ?? '正在核对二维码…', refusal ? '请换一份，或在“更多设置”里手动确认学生' : '请稍等，作业先放稳')
  const isKnown = page.progress?.stats?.students.some((entry) => entry.student?.id === student.id)
  if (!isDue) {
    if (!isKnown) say(`已识别：${student.name}${student.seatNumber ? ` · ${student.seatNumber}号` : ''}`, '请放稳，正在准备拍照')
    return
  }
  const photo = photograph(shown)
  const print = fingerprint(greys(photo, SMALL))
  if (isKnown || similarFingerprint(print, prints.get(student.id)))
    return say(`${student.name} 已收取`, '该学生本次已收取，请换下一份；需要重拍请点手动补拍')
  // The sheet may have been changed since the code was read: the photo itself has to show it.
  if ((await readCode(photo)) !== code) return codeGate.again()
  await take(codeGate, async (sessionId) => ({
    ...{ image: await encode(photo), print, sessionId },
    owner: ownerBy({ code, student }, noWord()),
  }))
}

// ---- Taking photos

/**
 * Has a photo taken that is due. Where that fails, what lies there is due again, so that nobody takes it away as collected;
 * but not where it could become somebody else's.
 */
async function take(gate: { again(): void; distrust?(): void }, photo: (sessionId: string) => Promise<Photo>): Promise<void> {
  const { id = '' } = session() ?? {}
  // The collection was paused or ended meanwhile.
  if (!isCapturing() || page.isActing || page.isSending) return gate.again()
  const turn = nextStudent()?.id
  try {
    await onePhoto(async () => needs.send(await photo(id)))
  } catch (error) {
    notBefore = performance.now() + AFTER_FAILURE_MS
    await needs.pause().catch(() => {})
    const isCertain = !(error instanceof Doubt) && nextStudent()?.id === turn
    if (isCertain || !gate.distrust) gate.again()
    else gate.distrust()
    const hint = textForPeople(error)
    if (!hint || session()?.status !== 'paused') throw error
    page.trouble = { title: '这份还没有收取', hint }
    draw()
  }
}

/** Photographs at a press, without waiting for the sheet to lie still. A code that can be read still says whose paper it is. */
export async function shootByHand(): Promise<void> {
  // A double press.
  if (page.isSending || page.isActing) return
  const photo = photographNow()
  const { id: sessionId } = (isCapturing() && session()) || refuse('请先启动连续收卷')
  const print = fingerprint(greys(photo, SMALL))
  const [method, next, word] = [methodNow(), nextStudent(), page.word]
  const { code, student } = sheet && isStill(sheet, greys(photo, SMALL), sheet.picture, SAME_PICTURE) ? sheet : {}
  await onePhoto(async () => {
    const send = async (owner: Photo['owner']) => needs.send({ image: await encode(photo), print, sessionId, owner })
    if (method === 'paper') {
      await send({})
      paperGate.hold()
    } else if (method === 'seat') {
      if (!next) refuse('已到名单末尾，可结束收取或重拍上一份')
      if (seatGate.isTaken()) refuse('这份已经收取，请取走后再放下一份；要重拍请先点“重拍上一份”')
      // Where the school can't tell whose code it is, the one who presses does.
      const owned = await ownerOn(photo).catch(() => undefined)
      if (owned && owned.student.id !== next.id) refuse(OTHER_SEAT)
      await send(turnOf(next))
      seatGate.hold()
    } else {
      const owned = await ownerOn(photo).catch((error) => (isSaid(word) ? undefined : Promise.reject(error)))
      // Not each picture of a code can be read, but nothing has moved since one was.
      await send(ownerBy(owned ?? ((code && student && { code, student }) || undefined), word))
    }
  })
}
