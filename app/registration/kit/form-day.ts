import { onSchoolDay, onSchoolTime, schoolTime } from '../../connection/kit/school-time'
import { chinaDate } from '../../desktop/shared/china-time'
import { everyMinute } from '../../page-kit/every-minute'

/** A page may stand open for days. What was chosen there longer ago than this is not for the next day. */
const LEFT_MS = 600_000

const today = () => chinaDate(schoolTime())

/** Calls `forget` once on each new day, as soon as nobody has touched the page for ten minutes. */
export function forgetOnNewDay(forget: () => void): void {
  let touchedAt = 0
  let touchedOn = ''
  const touch = () => {
    touchedAt = performance.now()
    touchedOn = today()
  }
  const look = () => {
    if (touchedOn === today() || performance.now() - touchedAt < LEFT_MS) return
    touch()
    forget()
  }
  touch()
  document.addEventListener('click', touch, true)
  everyMinute(look)
  onSchoolTime(look)
}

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
