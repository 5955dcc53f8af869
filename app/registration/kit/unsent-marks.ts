import type { StudentPicker } from '../../class-data/kit/student-picker'
import { list, text } from '../../desktop/shared/read'
import { ask, tell } from '../../page-kit/channels'

const TEN_MINUTES_MS = 600_000

/**
 * Keeps what is marked on this page and has not been sent, for when somebody comes back from another tool: only what may
 * lie open, never a code. Returns what is called whenever the marks may have changed; null is for nothing to send. `take`
 * gets back what was kept, once for each class.
 */
export function createUnsentMarks({
  lasts,
  take,
}: {
  /** In milliseconds. */
  lasts: number
  take: (marks: unknown) => void
}): (classId: string, marks: unknown) => void {
  let own = ''
  let isBack = false
  let latest: unknown = null
  let told = 'null'

  async function recall(classId: string): Promise<void> {
    const kept = await ask('read-unsent-marks', { classId }).catch((error) => console.warn('[unsent-marks]', error))
    if (classId !== own) return
    isBack = true
    told = JSON.stringify(kept?.marks ?? null)
    if (kept?.marks) take(kept.marks)
    else keep()
  }

  function keep(): void {
    const said = JSON.stringify(latest)
    if (!isBack || said === told) return
    told = said
    tell('keep-unsent-marks', { classId: own, marks: latest, lasts })
  }

  return (classId, marks) => {
    latest = marks
    if (classId === own) return keep()
    own = classId
    isBack = false
    if (classId) void recall(classId)
  }
}

/** Chooses the pupils again who were chosen before the page was left. Returns a function to call at each change; pupils who are being sent are not kept. */
export function keepChosen(picker: Pick<StudentPicker, 'classId' | 'pupils' | 'chosen' | 'choose'>): (isSending: boolean) => void {
  const keep = createUnsentMarks({
    lasts: TEN_MINUTES_MS,
    take(kept) {
      const ids = [...list(kept).map(text), ...picker.chosen.map(({ id }) => id)]
      picker.choose(picker.pupils.filter(({ id }) => ids.includes(id)))
    },
  })
  return (isSending) => {
    // Before the class list is there, nobody can be chosen.
    if (!picker.pupils.length) return
    const ids = isSending ? [] : picker.chosen.map(({ id }) => id)
    keep(picker.classId, ids.length ? ids : null)
  }
}
