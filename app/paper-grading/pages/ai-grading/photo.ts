import { Refusal, refuse } from '../../../desktop/shared/outcome'
import { TWO_SHEETS } from '../../../homework/shared/receipt-code'
import { createCodeFinder } from '../../../media/kit/code-finder'
import { surface } from '../../../page-kit/redraw'
import type { PaperGradingStudent } from '../../shared/papers'
import { call } from './bridge'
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

export const codeFinder = createCodeFinder()
/** Codes that were not made for pupils, such as a publisher's. They are forgotten with the class, since another class may know them. */
let strangers = new Set<string>()
export function forgetStrangers(): void {
  strangers = new Set()
}

/** Codes without those that were not made for pupils, unless there is no other: many workbooks bear their publisher's. */
export function withoutStrangers(codes: readonly string[]): readonly string[] {
  const others = codes.filter((code) => !strangers.has(code))
  return others.length ? others : codes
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

/**
 * The pupil whose codes these are, all from one picture, and by which of them; nothing where none is a pupil's. Refuses where nobody
 * can tell, and where another pupil's sheet lies beside or looks out below: nobody knows which of them is handed in. Publishers'
 * codes count for nothing, and with `isNamed` neither do those that cannot be looked up, since a teacher says whose the sheet is.
 */
export async function ownerOf(codes: readonly string[], { isNamed = false } = {}): Promise<Owned | undefined> {
  const asked = codes.filter((code) => !strangers.has(code))
  const answers = await Promise.allSettled(asked.map(identify))
  const owned = answers.flatMap((answer, at) =>
    answer.status === 'fulfilled' && answer.value ? [{ code: asked[at] ?? '', student: answer.value }] : [],
  )
  const unknown = isNamed ? undefined : answers.find((answer): answer is PromiseRejectedResult => answer.status === 'rejected')
  const [first] = owned
  if (first && (unknown || owned.some(({ student }) => student.id !== first.student.id))) refuse(TWO_SHEETS)
  if (unknown) throw unknown.reason
  return first
}

/** All codes on a photo that is about to be kept. */
export async function codesOn(photo: OffscreenCanvas): Promise<string[]> {
  const { width, height } = photo
  const picture = await createImageBitmap(photo)
  const codes = await codeFinder.findAll({ picture, width, height })
  picture.close()
  return codes
}

/** The pupil whose code is on a photo. */
export const ownerOn = async (photo: OffscreenCanvas, options?: { isNamed: boolean }) => ownerOf(await codesOn(photo), options)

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
