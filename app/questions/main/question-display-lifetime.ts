import type { Clock } from '../../desktop/main/clock'
import type { DesktopQuestionControls } from '../shared/question-display'

/** Closes a display of questions once none are left, or their time is over. Call `sync` at every change. */
export function createQuestionDisplayLifetime({
  clock,
  read,
  close,
}: {
  clock: Clock
  read: () => Pick<DesktopQuestionControls, 'available' | 'displayExpiresAt'>
  close: () => void
}) {
  let cancel = () => {}

  function sync(): void {
    cancel()
    const { available, displayExpiresAt } = read()
    const left = displayExpiresAt - clock.now()
    if (!available || (displayExpiresAt > 0 && left <= 0)) close()
    else if (displayExpiresAt > 0) cancel = clock.after(left, sync)
  }
  return { sync, dispose: () => cancel() }
}
