import { Refusal, refuse } from '../../../desktop/shared/outcome'
import { surface } from '../../../page-kit/redraw'
import type { PaperGradingStudent } from '../../shared/papers'
import { call } from './bridge'
import { createCodeFinder } from './code-finder'
import { draw, page, type TeachersWord } from './state'
import type { Owner } from './way'

// Each photo has its own pixels, and its own answer to whose paper it shows: what is asked for one never meets another.

const QUALITY = 0.88
/** How long a photo may take: somebody stands there and waits. */
const PATIENCE_MS = 6000

/** A code, and whose it is. */
export interface Owned {
  code: string
  student: PaperGradingStudent
}

const findCode = createCodeFinder()
/** Codes that speak of no pupil, such as a publisher's. Those of another class may be pupils' there. */
let strangers = new Set<string>()
export function forgetStrangers(): void {
  strangers = new Set()
}

/** Null for a code that speaks of no pupil. Refuses where nobody can tell. */
export async function identify(code: string): Promise<PaperGradingStudent | null> {
  const known = strangers
  let timer: ReturnType<typeof setTimeout> | undefined
  const patience = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Refusal('学校还没有回应，暂时无法核对二维码')), PATIENCE_MS)
  })
  try {
    const student = await Promise.race([call('identify', { qrData: code }), patience])
    if (!student) known.add(code)
    return student
  } finally {
    clearTimeout(timer)
  }
}

/** The code on a picture; a stranger's only where there is no other. */
export const readCode = (picture: OffscreenCanvas) => findCode(picture, strangers)

/** Whose code is on a picture; nothing without one. Refuses where nobody can tell whose it is. */
export async function ownerOn(picture: OffscreenCanvas): Promise<Owned | undefined> {
  for (let code = await readCode(picture); code && !strangers.has(code); code = await readCode(picture)) {
    const student = await identify(code)
    if (student) return { code, student }
  }
  return undefined
}

export const isSaid = ({ isConfirmed, code }: TeachersWord) => isConfirmed || code !== ''

/** By the code on it, or else by a teacher's word. Where the two differ, the main process refuses the photo. */
export function ownerBy(owned: Owned | undefined, word: TeachersWord): Owner {
  if (owned) return { qrData: owned.code, studentId: isSaid(word) ? word.studentId : owned.student.id }
  return { qrData: word.code, studentId: word.studentId, identityConfirmed: word.isConfirmed }
}

/** Pixels that nothing else draws on. */
export const blankPhoto = (size: { width: number; height: number }) => surface(size, { willReadFrequently: true })

export async function encode(canvas: OffscreenCanvas): Promise<string> {
  const blob = await canvas.convertToBlob({ type: 'image/jpeg', quality: QUALITY })
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(blob)
  })
}

let last: Promise<unknown> = Promise.resolve()
/** Once the photo that is under way is safe, or has failed. */
export const whenSent = () => last

/** Takes one photo at a time, and the next only once this one is safe. */
export async function onePhoto(work: () => Promise<unknown>): Promise<void> {
  if (page.isSending) refuse('正在保存上一份，请稍候')
  page.isSending = true
  draw()
  const working = work()
  last = working.catch(() => {})
  try {
    await working
  } finally {
    page.isSending = false
    draw()
  }
}
