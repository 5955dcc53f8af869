import { Refusal } from '../../../desktop/shared/outcome'
import type { Capture } from '../../shared/channels'
import type { PaperGradingStudent } from '../../shared/papers'
import type { TeachersWord } from './teachers-word'

/** Whose paper a photo shows, and how that is known; empty where papers only have numbers. */
export type Owner = Pick<Capture, 'qrData' | 'studentId' | 'identityConfirmed'>

/** Says that it is not certain whose paper lies there, so that it is not photographed by itself. */
export class Doubt extends Refusal {}

/** A photo of a paper that lies still, and is to be kept. */
export interface DuePhoto {
  photo: OffscreenCanvas
  owner(): Promise<Owner>
}

/** How a photo came about: by itself, by somebody's press, or elsewhere. */
export type Source = 'stand' | 'press' | 'file'

/** A way of collecting papers. It says which photo is due, whose it is, and how that is known. */
export interface Way {
  /** Looks at the stand, and tells people what to do there. */
  look(shown: HTMLVideoElement): Promise<DuePhoto | undefined>
  /**
   * Whose a photo is that somebody has taken or uploaded. Refuses where nobody can tell; returns nothing where whoever took it is
   * asked first.
   */
  owner(photo: OffscreenCanvas, source: Exclude<Source, 'stand'>, word: TeachersWord): Promise<Owner | undefined>
  /** Call once a photo is safe. */
  taken(photo: OffscreenCanvas, source: Source, student: PaperGradingStudent | null): void
  /** Call when a photo that was due could not be kept. It is due again, unless it could then be taken for somebody else's. */
  missed(isCertain: boolean): void
  /** Call when papers are collected from now on. */
  begin(collection: { isNew: boolean }): void
  /** Call when a camera has opened: nobody has looked for a while, or it is another camera. */
  lookAnew(isSameCamera: boolean): void
}
