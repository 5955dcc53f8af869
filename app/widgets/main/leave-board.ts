import type { Rectangle } from 'electron'
import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import type { MainWindowControl } from '../../desktop/main/main-window'
import { between, fields, number, text } from '../../desktop/shared/read'
import { leaveAttendancePosition } from '../shared/settings'
import type { createDisplayMode } from './display-mode'
import type { FloatingWindows } from './floating-windows'

const FIRST_DELAY_MS = 60_000
/** Below the countdown. */
const ON_DESKTOP = { left: 424, top: 832 }
/** How much of the folded board has to have room. The buttons around it have empty edges. */
const LEAST_ROOM = 0.8
/** The time over which the classrooms of a school spread the first opening of the board. */
const SPREAD_MS = 240_000

export interface LeaveBoardNeeds {
  core: Pick<Core, 'clock' | 'announcer' | 'settings' | 'channels' | 'senders'>
  connection: Pick<Connection, 'classId'>
  mainWindow: Pick<MainWindowControl, 'on' | 'current' | 'visibility'>
  floatingWindows: FloatingWindows
  displayMode: ReturnType<typeof createDisplayMode>
  random: () => number
}

/** The board that says who is missing today. It comes up a few minutes after the other widgets, and then stays. */
export function createLeaveBoard({ core, connection, mainWindow, floatingWindows, displayMode, random }: LeaveBoardNeeds) {
  let waitingFor = ''
  let cancelOpening = () => {}
  /** The free part of the main window's sidebar, in parts of that window. */
  let free = { left: 0, top: 0, width: 0, height: 0 }

  /** Beside the main window the board is folded to a button of its sidebar, where that covers nothing. */
  const isAside = () => mainWindow.visibility().visible

  function sidebarRoom(): Rectangle {
    const { x, y, width, height } = mainWindow.current()?.getBounds() ?? { x: 0, y: 0, width: 0, height: 0 }
    return {
      x: Math.round(x + free.left * width),
      y: Math.round(y + free.top * height),
      width: Math.round(free.width * width),
      height: Math.round(free.height * height),
    }
  }

  const board = floatingWindows.add({
    page: 'leave-attendance-floating',
    size: { width: 320, height: 50 },
    place: () => (isAside() ? { right: 0, top: 4, within: sidebarRoom() } : ON_DESKTOP),
    position: leaveAttendancePosition,
    mode: () => displayMode.read().displayMode,
    // With very large letters the sidebar is full. The board then waits for the desktop, unless somebody has put it elsewhere.
    givesWay() {
      const { width, height } = sidebarRoom()
      return isAside() && !core.settings.get(leaveAttendancePosition) && height <= LEAST_ROOM * width
    },
    staysBesideMainWindow: true,
    onLoaded: fold,
  })

  function fold(): void {
    core.announcer.pushToWindow(board.current(), 'leave-board-aside', isAside() ? sidebarRoom().width : 0)
    floatingWindows.settle()
    board.refresh()
  }
  mainWindow.on('created', (window) => {
    window.on('show', fold)
    window.on('hide', fold)
  })
  core.channels.hear('sidebar-room', core.senders.page('dashboard-shell'), (said) => {
    const { left, top, width, height } = fields(said)
    free = { left: part(left), top: part(top), width: part(width), height: part(height) }
    fold()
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

const part = (value: unknown) => between(number(value) || 0, 0, 1)
