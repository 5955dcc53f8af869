import type { StudentPicker } from '../../class-data/kit/student-picker'
import { onSchoolDay, schoolTime } from '../../connection/kit/school-time'
import { chinaDate } from '../../desktop/shared/china-time'

/**
 * A page may stand open for days. When a new day begins and no pupils are chosen, it forgets a day that was chosen longer ago
 * than this.
 */
const LEFT_MS = 600_000

const today = () => chinaDate(schoolTime())

/**
 * The day that a form is about, `YYYY-MM-DD`: today at the school, whatever this PC's clock is set to, until somebody chooses
 * another one. `changed` runs when another day has begun, and hears which one it was before.
 */
export function createFormDay(picker: Pick<StudentPicker, 'chosen'>, changed: (before: string) => void) {
  let chosen: string | undefined
  let chosenAt = 0
  onSchoolDay((before) => {
    if (!picker.chosen.length && performance.now() - chosenAt > LEFT_MS) chosen = undefined
    changed(before)
  })
  return {
    today,
    get value(): string {
      return chosen ?? today()
    },
    /** The chosen day; undefined as long as it is today. */
    get chosen(): string | undefined {
      return chosen
    },
    choose(next: string | undefined): void {
      chosen = next === today() ? undefined : next
      chosenAt = performance.now()
    },
  }
}
