import type { Rectangle } from 'electron'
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
/**
 * In the main window's sidebar, in the lengths of that window's page: where its icons begin, what its last buttons need below the
 * board, and how large a button is. It is free there whether it is wide or narrow, unless the window is very low.
 */
const IN_SIDEBAR = { left: 12, bottom: 112, side: 48, leastHeight: 640 }
/** The time over which the classrooms of a school spread the first opening of the board. */
const SPREAD_MS = 240_000

export interface LeaveBoardNeeds {
  core: Pick<Core, 'clock' | 'announcer'>
  connection: Pick<Connection, 'classId'>
  mainWindow: Pick<MainWindowControl, 'on' | 'current'>
  floatingWindows: FloatingWindows
  displayMode: ReturnType<typeof createDisplayMode>
  random: () => number
}

/** The board that says who is missing today. It comes up a few minutes after the other widgets, and then stays. */
export function createLeaveBoard({ core, connection, mainWindow, floatingWindows, displayMode, random }: LeaveBoardNeeds) {
  let waitingFor = ''
  let cancelOpening = () => {}

  /** Where the board is folded to a button while the main window is up. */
  function inSidebar(): { button: Rectangle; isFree: boolean } | undefined {
    const window = mainWindow.current()
    if (!window?.isVisible()) return undefined
    const { x, y, width, height } = window.getContentBounds()
    // The page grows with its window and with the letters.
    const scale = Math.max(window.webContents.getZoomFactor(), Math.min(width / 1280, height / 800))
    const side = Math.round(IN_SIDEBAR.side * scale)
    const left = Math.round(IN_SIDEBAR.left * scale)
    const top = height - Math.round(IN_SIDEBAR.bottom * scale) - side
    return { button: { x: x + left, y: y + top, width: side, height: side }, isFree: height >= IN_SIDEBAR.leastHeight * scale }
  }

  const board = floatingWindows.add({
    page: 'leave-attendance-floating',
    size: { width: 320, height: 50 },
    place: () => inSidebar()?.button ?? ON_DESKTOP,
    position: leaveAttendancePosition,
    mode: () => displayMode.read().displayMode,
    // Large letters fill the sidebar of a small screen. The board then waits for the desktop.
    givesWay: () => inSidebar()?.isFree === false,
    staysBesideMainWindow: true,
    onLoaded: tellSize,
  })

  function tellSize(): void {
    core.announcer.pushToWindow(board.current(), 'leave-board-aside', inSidebar()?.button.width ?? 0)
  }
  function follow(): void {
    board.settle()
    tellSize()
    board.refresh()
  }
  mainWindow.on('created', (window) => {
    window.on('show', follow)
    window.on('hide', follow)
    window.on('resize', follow)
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
