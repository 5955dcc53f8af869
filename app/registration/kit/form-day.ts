import { onSchoolDay, schoolTime } from '../../connection/kit/school-time'
import { chinaDate } from '../../desktop/shared/china-time'

const today = () => chinaDate(schoolTime())

/**
 * The day that a form is about, `YYYY-MM-DD`: today at the school, whatever this PC's clock is set to, until somebody chooses
 * another one. `changed` runs when another day has begun, and hears which one it was before.
 */
export function createFormDay(changed: (before: string) => void) {
  let chosen: string | undefined
  onSchoolDay(changed)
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
    },
  }
}
