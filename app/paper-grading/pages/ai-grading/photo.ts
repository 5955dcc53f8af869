import { Refusal, refuse } from '../../../desktop/shared/outcome'
import { surface } from '../../../page-kit/redraw'
import type { PaperGradingStudent } from '../../shared/papers'
import { call } from './bridge'
import { createCodeFinder } from './code-finder'
import { during, page } from './state'
import { isSaid, type TeachersWord } from './teachers-word'
import type { Owner } from './way'

// Each photo has its own canvas, and its own answer to whose paper it shows: no answer for one photo is used for another.

const QUALITY = 0.88
/** How long a photo waits for the school to say whose code is on it: somebody stands there and waits. */
const PATIENCE_MS = 6000

/** A code, and whose it is. */
export interface Owned {
  code: string
  student: PaperGradingStudent
}

const findCode = createCodeFinder()
/** Codes that were not made for pupils, such as a publisher's. They are forgotten with the class, since another class may know them. */
let strangers = new Set<string>()
export function forgetStrangers(): void {
  strangers = new Set()
}

/** Whose code it is; null for one that was not made for pupils. Refuses where nobody can tell. */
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

/** The code on a picture; one of `strangers` only where there is no other. */
export const readCode = (picture: OffscreenCanvas) => findCode(picture, strangers)

/** The pupil's code on a picture, and whose it is; nothing where there is none. Refuses where nobody can tell whose it is. */
export async function ownerOn(picture: OffscreenCanvas): Promise<Owned | undefined> {
  for (let code = await readCode(picture); code && !strangers.has(code); code = await readCode(picture)) {
    const student = await identify(code)
    if (student) return { code, student }
  }
  return undefined
}

/** Says whose a photo is, by the code on it or else by a teacher's word. Where the two differ, the main process refuses the photo. */
export function ownerBy(owned: Owned | undefined, word: TeachersWord): Owner {
  if (owned) return { qrData: owned.code, studentId: isSaid(word) ? word.studentId : owned.student.id }
  return { qrData: word.code, studentId: word.studentId, identityConfirmed: word.isConfirmed }
}

/** A canvas on which nothing else is drawn. */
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
/** Settles once the photo that is under way is safe, or has failed. */
export const whenSent = () => last

/** Takes one photo at a time, and the next only once this one is safe. */
export async function onePhoto(work: () => Promise<unknown>): Promise<void> {
  if (page.isSending) refuse('正在保存上一份，请稍候')
  const working = during('isSending', work)
  last = working.catch(() => {})
  await working
}
