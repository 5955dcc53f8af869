import type { ClassId, Ground } from '../ground'

declare module '../ground' {
  interface Features {
    rewards: ReturnType<typeof rewards>
  }
}

/** Points that the class is to see on its whole screen, at the moment they are given. */
export function rewards({ findClass, pupils, points, push }: Ground) {
  return {
    /** Anything beside the reason travels too: `{ showRanking: true, durationSeconds: 5 }`. */
    celebrate(name: string, value: number, details: { reason?: string; [detail: string]: unknown } = {}, classId?: ClassId) {
      const pupil = pupils.find(name, classId)
      points.give(name, value, classId)
      const { totals } = points.onDesk(findClass(classId).id)
      const ranking = Object.entries(totals).map(([student_name, total_points], index) => ({ rank: index + 1, student_name, total_points }))
      push(
        {
          type: 'points.reward',
          payload: { student_id: pupil.id, student_name: name, points: value, ranking: ranking.slice(0, 10), ...details },
        },
        classId,
      )
    },
  }
}
