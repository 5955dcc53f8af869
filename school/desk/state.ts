import type { OnlineDevice } from '../gateway'
import type { Features } from '../ground'

/** All that the teacher's desk shows. */
export interface DeskState {
  school: string
  teacher: { name: string; avatar: string }
  classes: DeskClass[]
}

/** A class, with what each feature's `onDesk` says of it under the feature's name. */
export type DeskClass = {
  id: number
  name: string
  passPhrase: string
  online?: OnlineDevice
} & { [Name in keyof Features]: OnDesk<Features[Name]> }

type OnDesk<Operations> = Operations extends { onDesk(classId: number): infer State } ? State : undefined
