import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import type { MainWindowControl } from '../../desktop/main/main-window'
import { text } from '../../desktop/shared/read'
import { leaveAttendancePosition } from '../shared/settings'
import type { createDisplayMode } from './display-mode'
import type { FloatingWindows } from './floating-windows'

const FIRST_DELAY_MS = 60_000
/** Below the countdown. */
const ON_DESKTOP = { left: 424, top: 832 }
/** Over the settings that open it, on none of their words and buttons. */
const ON_MAIN_WINDOW = { left: 760, top: 480 }
/** Folded, below the areas of the main window's navigation. */
const BELOW_AREAS = { left: 0, top: 716 }
/** The time over which the classrooms of a school spread the first opening of the board. */
const SPREAD_MS = 240_000

export interface LeaveBoardNeeds {
  core: Pick<Core, 'clock' | 'announcer'>
  connection: Pick<Connection, 'classId'>
  mainWindow: Pick<MainWindowControl, 'on' | 'visibility'>
  floatingWindows: FloatingWindows
  displayMode: ReturnType<typeof createDisplayMode>
  random: () => number
}

/** The board that says who is missing today. It comes up a few minutes after the other widgets, and then stays. */
export function createLeaveBoard({ core, connection, mainWindow, floatingWindows, displayMode, random }: LeaveBoardNeeds) {
  let waitingFor = ''
  let cancelOpening = () => {}
  /** Whether the board is folded because of the main window: it is only a handle then, which covers nothing. */
  let isAside = false

  const board = floatingWindows.add({
    page: 'leave-attendance-floating',
    size: { width: 320, height: 50 },
    place: () => (!mainWindow.visibility().visible ? ON_DESKTOP : isAside ? BELOW_AREAS : ON_MAIN_WINDOW),
    position: leaveAttendancePosition,
    mode: () => displayMode.read().displayMode,
    staysBesideMainWindow: true,
    onLoaded: () => putAside(isAside),
  })

  function putAside(aside: boolean): void {
    isAside = aside
    core.announcer.pushToWindow(board.current(), 'leave-board-aside', aside)
  }
  mainWindow.on('forward', () => putAside(true))
  mainWindow.on('unasked', () => putAside(true))
  mainWindow.on('away', () => putAside(false))

  return {
    ...board,
    open(options?: { forced?: boolean }): void {
      // Somebody who opens the board wants to read it: it comes unfolded.
      putAside(false)
      board.open(options)
    },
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
