import type { Frame } from '../gateway'
import type { ClassId, Ground } from '../ground'
import { HEAD_TEACHER } from '../sample'

declare module '../ground' {
  interface Features {
    teacherLink: ReturnType<typeof teacherLink>
  }
}

const FROM_CLASSROOMS = [
  ...['camera.signal', 'camera-control-response'],
  ...['answer', 'accepted', 'ice', 'progress', 'completed', 'rejected', 'failed', 'cancelled'].map((step) => `file.transfer.${step}`),
]
/** How long a classroom's frames are kept for the desk. What the desk has not heard by then, it will not need. */
const KEPT_MS = 10_000

/** Teachers' browsers and classrooms connect directly; the school only carries what they agree on. */
export function teacherLink({ now, next, hear, push, byClass, changed }: Ground) {
  const said = byClass(() => [] as { at: number; number: number; frame: Frame }[])

  const keep = (frame: Frame, { classId }: { classId: ClassId }) => {
    const frames = said(classId)
    frames.push({ at: now(), number: next(), frame })
    while (frames[0] && frames[0].at < now() - KEPT_MS) frames.shift()
    changed()
    return undefined
  }
  hear(Object.fromEntries(FROM_CLASSROOMS.map((type) => [type, keep])))

  return {
    /** What the classroom said lately. */
    onDesk: (classId: number) => said(classId).filter(({ at }) => at >= now() - KEPT_MS),
    /** Sends a frame from the head teacher's browser to the classroom. */
    say: (frame: Frame, classId?: ClassId) => push({ fromTeacherAccountId: HEAD_TEACHER.id, ...frame }, classId),
  }
}
