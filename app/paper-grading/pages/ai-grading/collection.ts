import { refuse } from '../../../desktop/shared/outcome'
import { surface } from '../../../page-kit/redraw'
import { takeNoPress } from '../../../page-kit/take-no-press'
import type { Capture } from '../../shared/channels'
import type { PaperCollectionProgress } from '../../shared/collection'
import { type PaperRecord, recordName } from '../../shared/papers'
import { call, currentScope } from './bridge'
import {
  allowRetake,
  beginCollection,
  camera,
  chosenCamera,
  encode,
  match,
  noteTaken,
  pauseLooking,
  readCode,
  type Shot,
  shoot,
} from './eye'
import { AT_REST, draw, isCapturing, isShown, methodNow, modelValue, modeNow, notice, page, rememberChoices, session } from './state'

const MOST_BYTES = 9 * 2 ** 20
const LONGEST_SIDE = 1600

let sending: Promise<unknown> = Promise.resolve()
let lastResult = ''
/** Read the class's question again: the main process has set one. */
let readContext: () => Promise<void> = async () => {}
export const whenTaskIsNew = (read: () => Promise<void>) => {
  readContext = read
}

/** One that reads photos. */
export function chosenModel(): string {
  const chosen = page.models.find((model) => modelValue(model) === page.model)
  if (chosen?.imageSupported === false) refuse(`${chosen.id} 不支持图片输入，请换用支持图片的模型。`)
  return page.model
}

/** The paper on view belongs to another question, collection or class. */
export function forgetResult(): void {
  page.result = null
  lastResult = ''
}

export function takeProgress(progress: PaperCollectionProgress): void {
  const before = session()
  page.progress = progress
  const { session: now, latestResult, stats } = progress
  // Where somebody has just started or paused, there is a button now that ends the collection.
  if (now?.status !== before?.status && page.panel === 'capture') takeNoPress()
  if (now?.status === 'finished' && before && before.status !== 'finished') {
    const saved = now.outcome?.saved ?? 0
    notice(saved ? `本次结束，已保存 ${saved} 份作业记录。` : '本次结束，临时答卷已清除。', 'success')
  }
  if (stats && latestResult && latestResult.task.id === page.context?.task?.id) {
    const key = [latestResult.id, latestResult.status, latestResult.revisions.length, latestResult.review?.at].join(':')
    if (key !== lastResult) page.result = latestResult
    lastResult = key
  }
  draw()
}

export async function updateProgress(): Promise<void> {
  const scope = currentScope()
  const progress = await call('progress')
  if (currentScope() === scope && progress.classId === page.context?.classId) takeProgress(progress)
}

/** One action at a time; what is pressed meanwhile was pressed twice. */
async function act(run: () => Promise<void>): Promise<void> {
  if (page.isActing) return
  page.isActing = true
  draw()
  try {
    await run()
  } finally {
    page.isActing = false
    draw()
  }
}

async function openCamera(): Promise<boolean> {
  await camera.start()
  const { phase, message } = camera.state()
  if (phase === 'error') refuse(message)
  return phase === 'on'
}

/** Starts a collection, or goes on with the one that has paused. */
export const begin = (withCamera = true) =>
  act(async () => {
    const scope = currentScope()
    const isResumed = session()?.status === 'paused'
    const model = isResumed || page.mode === 'teacher' ? page.model : chosenModel()
    if (!isResumed && page.mode === 'ai' && !model) refuse('请先选择图片模型')
    if (withCamera && !(await openCamera())) return
    const isStillWanted = () => currentScope() === scope && isShown() && page.panel === 'capture'
    if (!isStillWanted()) return
    const stream = page.camera?.stream
    const before = session()?.id
    rememberChoices(chosenCamera())
    const { mode, method: collectionMethod, startStudentId } = page
    const progress = await call('start', { mode, model, deferGrading: false, autoSave: true, collectionMethod, startStudentId })
    if (currentScope() !== scope) return
    if (!isStillWanted() || (withCamera && page.camera?.stream !== stream)) return takeProgress(await call('pause'))
    const isNew = progress.session?.id !== before
    if (isNew) forgetResult()
    beginCollection(isNew)
    if (!page.context?.task) await readContext()
    takeProgress(progress)
    if (methodNow() === 'qr') notice('已启动，作业码识别后自动拍照。', 'success')
  })

/** Brings a photo to the disk, under the name of its pupil. */
export async function submit({ image, print }: Shot, { isManual = false } = {}): Promise<PaperRecord | undefined> {
  if (page.isSending) return undefined
  const { id: sessionId } = (isCapturing() && session()) || refuse('请先启动连续收卷')
  const scope = currentScope()
  page.isSending = true
  draw()
  try {
    const capture: Capture & { sessionId: string } = { image, sessionId, classId: page.context?.classId }
    const { qrData, studentId, isConfirmed } = page.identity
    const next = page.progress?.collection?.nextStudent
    if (methodNow() === 'seat') Object.assign(capture, { qrData: '', studentId: next?.id, identityConfirmed: true })
    if (methodNow() === 'qr') Object.assign(capture, { qrData, studentId, identityConfirmed: isConfirmed })
    const request = call('enqueue', capture)
    sending = request.catch(() => {})
    const paper = await request
    if (currentScope() !== scope) return undefined
    noteTaken(paper.student, print, isManual && methodNow() === 'paper')
    // The next paper may be somebody else's.
    page.identity = { ...page.identity, studentId: '', isConfirmed: false }
    if (!paper.reused) page.newest = paper.student?.id ?? ''
    await updateProgress()
    const name = recordName(paper)
    page.scan = paper.reused
      ? { title: `${name} · 已拍过`, hint: '这份作业已拍过，请换下一份' }
      : { title: `${name} · 已拍照`, hint: `${name} 已收取 ✓，请取走作业` }
    return paper
  } finally {
    page.isSending = false
    draw()
  }
}

export async function pauseCapture(): Promise<void> {
  if (page.isActing) return
  takeProgress(await call('pause'))
  pauseLooking()
}

export const finish = () =>
  act(async () => {
    camera.stop()
    await sending
    takeProgress(await call('finish', { save: true, sessionId: session()?.id ?? '' }))
    page.scan = AT_REST
  })

export const moveSeat = (action: 'skip' | 'retake') =>
  page.isSending
    ? Promise.resolve()
    : act(async () => {
        takeProgress(await call('seat-action', { action, sessionId: session()?.id ?? '' }))
        allowRetake(action === 'retake')
      })

export const shootByHand = async () => void (await submit(await shoot(), { isManual: true }))

/** A photo that was taken elsewhere. */
export async function upload(file: File): Promise<void> {
  if (file.size > MOST_BYTES) refuse('请选择9MB以内图片')
  const bitmap = await createImageBitmap(file).catch(() => refuse('图片无法读取'))
  const scale = Math.min(1, LONGEST_SIDE / Math.max(bitmap.width, bitmap.height))
  const { canvas, context } = surface({ width: Math.round(bitmap.width * scale), height: Math.round(bitmap.height * scale) })
  // What is transparent would become black.
  context.fillStyle = '#fff'
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.drawImage(bitmap, 0, 0, canvas.width, canvas.height)
  bitmap.close()
  if (!isCapturing()) await begin(false)
  if (!isCapturing()) return
  if (page.isSending) refuse('正在保存上一份，请稍候')
  const next = page.progress?.collection?.nextStudent
  if (methodNow() !== 'paper') {
    page.identity = { ...page.identity, qrData: '', student: null }
    const code = await readCode(canvas)
    const student = code ? await match(code) : null
    if (methodNow() === 'seat' && student && student.id !== next?.id) refuse('二维码学生与当前座号不一致，请核对顺序或改用二维码模式。')
  }
  await submit({ image: await encode(canvas) })
}

/** Has a model read whose paper lies there. A teacher still has to agree. */
export async function suggestStudent(): Promise<void> {
  const model = chosenModel()
  const stream = page.camera?.stream
  const { image } = await shoot()
  const { candidate } = await call('recognize', { image, model })
  if (page.camera?.stream !== stream || page.identity.student) return
  page.identity = { qrData: '', student: null, studentId: candidate?.id ?? '', isConfirmed: false }
  notice(candidate ? `像是${candidate.name}的作业，请核对后勾选。` : '没有认出是谁的作业，请手动选择。', candidate ? 'success' : 'error')
  draw()
}

export const isAiNow = () => modeNow() === 'ai'
