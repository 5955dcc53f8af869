import { draw } from './state'

/** What a teacher says of the next photo that somebody takes or uploads by hand. Each change makes a new object, by which it is noticed. */
export interface TeachersWord {
  readonly studentId: string
  /** Whether the teacher has made sure that it is this pupil's. */
  readonly isConfirmed: boolean
  /** The pupil's code, if somebody has typed it. */
  readonly code: string
}
export const noWord = (): TeachersWord => ({ studentId: '', isConfirmed: false, code: '' })
export const isSaid = ({ isConfirmed, code }: TeachersWord) => isConfirmed || code !== ''

let word = noWord()
export const teachersWord = () => word

/** The teacher has said something else, of the same photo. */
export function addToWord(news: Partial<TeachersWord>): void {
  word = { ...word, ...news }
  draw()
}

/** Call when the next photo may be another pupil's. What the teacher has said of that one already counts for it. */
export function beginWord(news: Partial<TeachersWord> = {}): void {
  word = { ...noWord(), ...news }
  draw()
}

let typed = ''
/** The code as somebody is typing it. */
export const typedCode = () => typed
export function typeCode(code: string): void {
  typed = code
}
