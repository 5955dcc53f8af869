import type { SchoolAnswer } from '../../connection/shared/school-answer'
import type { Outcome } from '../../desktop/shared/outcome'
import type { PupilList, Registered } from '../../registration/shared/channels'
import type { ClassPets, PetKind, ShopItem } from './pets'
import type { PointsTemplate } from './points-categories'
import type { PointPeriodFilters, PointPeriodStatistics, PointsRow } from './points-statistics'
import type { StudentPointsReward } from './reward'

/** Points, as the school's server takes them for each pupil. The main process adds the school's id. */
export type StudentPoints = {
  class_id: string
  /** Negative when they are taken. */
  points: number
  reason: string
  category: string
  operator_code: string
}

type OfClass<Wanted = object> = { classId: string } & Wanted

/** What is done with a pupil's pet or points, by the fields that the school has for it. */
export type PetAction =
  | { action: 'feed'; body: { studentId: string; points: number; remark: string } }
  | { action: 'rename'; body: { studentId: string; petName: string } }
  | { action: 'change-pet'; body: { studentId: string; petType: string; petName: string } }
  | { action: 'exchange'; body: { student_id: string; item_id: unknown; remark: string } }

declare module '../../desktop/shared/channels' {
  interface Requests {
    'submit-points': (list: PupilList<StudentPoints>) => Registered
    /** The reasons that the teacher or the class has written; null when there are none. */
    'get-classroom-points-template': (wanted: OfClass) => Outcome<{ data: PointsTemplate | null }>
    'get-point-periods': (wanted: OfClass<{ filters: PointPeriodFilters }>) => Outcome<{ data: PointPeriodStatistics }>
    'get-ranking-data': (wanted: OfClass<{ limit: number }>) => Outcome<{ data: PointsRow[] }>
    'get-student-pets': (wanted: OfClass) => Outcome<{ data: ClassPets }>
    'get-pet-kinds': (wanted: OfClass) => Outcome<{ data: PetKind[] }>
    'get-class-shop': (wanted: OfClass) => Outcome<{ data: ShopItem[] }>
    'act-on-pet': (wanted: OfClass<PetAction>) => SchoolAnswer
    /** Shows what a reward looks like; the fields are those that the school has for it. */
    'preview-student-points-reward': (reward?: object) => { success: true }
  }

  interface Messages {
    'open-ranking': () => void
    'close-ranking-window': () => void
    /** A reward that was closed by hand is not shown again. */
    'close-student-points-reward-window': (reason: 'manual' | 'countdown') => void
  }

  interface Pushes {
    'student-points-reward-data': (reward: StudentPointsReward) => void
  }
}
