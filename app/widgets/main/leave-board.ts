import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import { text } from '../../desktop/shared/read'
import { leaveAttendancePosition } from '../shared/settings'
import type { createDisplayMode } from './display-mode'
import type { FloatingWindows } from './floating-windows'

const FIRST_DELAY_MS = 60_000
/** Not all classrooms of a school come up with it in the same moment. */
const SPREAD_MS = 240_000

export interface LeaveBoardNeeds {
  core: Pick<Core, 'clock'>
  connection: Pick<Connection, 'classId'>
  floatingWindows: FloatingWindows
  displayMode: ReturnType<typeof createDisplayMode>
  random: () => number
}

/** Who is missing today. It comes up a few minutes after the other widgets, and then stays. */
export function createLeaveBoard({ core, connection, floatingWindows, displayMode, random }: LeaveBoardNeeds) {
  let waitingFor = ''
  let cancelOpening = () => {}

  const board = floatingWindows.add({
    page: 'leave-attendance-floating',
    size: { width: 320, height: 50 },
    // Below the course card, which is that high in the breaks.
    place: { right: 24, top: 620 },
    position: leaveAttendancePosition,
    // In a lesson too a teacher wants to know who is missing.
    mode: () => (displayMode.read().enabled ? 'always' : 'never'),
    staysBesideMainWindow: true,
  })

  return {
    ...board,
    /** Opens it in a while, unless another class is logged in by then. */
    openSoon(): void {
      const classId = text(connection.classId())
      if (!classId || classId === waitingFor) return
      cancelOpening()
      waitingFor = classId
      cancelOpening = core.clock.after(FIRST_DELAY_MS + Math.floor(random() * SPREAD_MS), () => {
        waitingFor = ''
        if (text(connection.classId()) === classId) board.open()
      })
    },
  }
}
