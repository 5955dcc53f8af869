import type { Outcome } from '../../desktop/shared/outcome'
import type { ClassroomMode } from '../shared/classroom-modes'
import type { ClassroomModeSnapshot } from '../shared/classroom-session'

/** What other features use of the class's sessions. */
export interface ClassroomModeService {
  /** Opens the session window before the class, or turns the one that is there to this mode. */
  open(mode: ClassroomMode, options?: { openSettings?: boolean }): Outcome
  /** Ends whatever runs or waits. What was heard is kept. */
  close(): void
  snapshot(): ClassroomModeSnapshot
}
