/*
 * Opens a floating popup for drawing names, with the class list fetched first. `open` checks the
 * login, reads the pupils and stores the roster; only then is the window created, and the roster
 * is pushed to it once its page has loaded. Refusals are shown in a message box and also returned
 * to the caller. Dragging runs beside this, through a channel that listens to the popup alone.
 */
import type { BrowserWindow, Dialog, Rectangle, Screen } from 'electron'
import type { ClassData } from '../../class-data/main'
import type { Connection } from '../../connection/main/connection'
import { pause } from '../../desktop/main/clock'
import type { Core } from '../../desktop/main/core'
import { createFeatureWindow } from '../../desktop/main/feature-window'
import { oneAtATime } from '../../desktop/main/one-at-a-time'
import { BUTTON_OK } from '../../desktop/main/runtime-identity'
import { fromTopFrame } from '../../desktop/main/senders'
import { applyStandardFloatingLevel, FLOATING_WINDOW } from '../../desktop/main/topmost'
import { failure, type Outcome } from '../../desktop/shared/outcome'
import { text } from '../../desktop/shared/read'
import { screenScale } from '../../desktop/shared/screen-scale'
import { type TrayRandomCallRoster, trayRandomCallRoster } from '../shared/random-call-roster'
import { createPopupDrag } from './popup-drag'

const TITLE = '随机点名'

/** A class whose list is known does not wait longer for a school that is out of reach. */
const LONGEST_WAIT_MS = 2000

export interface TrayRandomCallNeeds {
  core: Pick<Core, 'openPage' | 'channels' | 'announcer' | 'clock'>
  connection: Pick<Connection, 'readAuthData' | 'authSession'>
  classData: Pick<ClassData, 'ensure' | 'read'>
  screen: Pick<Screen, 'getDisplayNearestPoint' | 'getCursorScreenPoint'>
  dialog: Pick<Dialog, 'showMessageBox'>
}

/** Draws names in front of the class, without the main window. */
export function createTrayRandomCall({ core, connection, classData, screen, dialog }: TrayRandomCallNeeds) {
  const { openPage, channels, announcer, clock } = core
  // Must be set before `popup.open()`, because `onLoaded` sends whatever stands here.
  let roster: TrayRandomCallRoster

  const popup = createFeatureWindow(() => {
    const window = openPage({
      page: 'tray-random-call',
      bridge: 'tray-random-call',
      options: {
        ...FLOATING_WINDOW,
        backgroundColor: '#10352a',
        ...popupBounds(screen.getDisplayNearestPoint(screen.getCursorScreenPoint())),
      },
      onLoaded: (loaded) => announcer.pushToWindow(loaded, 'tray-random-call-roster', roster),
    })
    applyStandardFloatingLevel(window)
    // Shown only when there is something to paint; the level is applied again then, this time with
    // focus.
    window.once('ready-to-show', () => {
      window.show()
      applyStandardFloatingLevel(window, { focus: true })
    })
    return window
  })
  // `popup.current` is passed as a function, so the channel follows whichever window is open at
  // the time.
  channels.hear('tray-random-call-drag', fromTopFrame(popup.current), createPopupDrag({ popup: popup.current, screen }))

  /** Null when the login changed meanwhile. */
  async function getCurrentClassStudentsForTrayRandomCall(): Promise<Outcome<{ roster: TrayRandomCallRoster }> | null> {
    const auth = connection.readAuthData()
    if (!text(auth?.classId)) return failure('当前没有登录班级，无法随机点名。')
    // Taken before the wait, so that a login that changes during it can be noticed afterwards.
    const scope = connection.authSession.capture(auth)
    const reading = classData.ensure(['students', 'studentGroups'])
    // With a list at hand the wait ends after 2000 ms at the latest, and the list then held is
    // used. Without one there is nothing to show, so the reading is awaited to its end.
    await (classData.read('students').data ? Promise.race([reading, pause(clock, LONGEST_WAIT_MS)]) : reading)
    if (!connection.authSession.isCurrent(scope)) return null
    const students = classData.read('students').data?.data
    if (!Array.isArray(students)) return failure('学生名单暂未同步')
    const studentGroups = classData.read('studentGroups').data?.data
    return { success: true, roster: trayRandomCallRoster({ auth, students, studentGroups }) }
  }

  async function open(): Promise<Outcome> {
    try {
      // A popup that is already open keeps its roster and is only brought forward.
      if (!popup.current()) {
        const answer = await getCurrentClassStudentsForTrayRandomCall()
        // No message box here, unlike the other refusals: the class has changed, so the teacher is
        // not interrupted about the former one.
        if (!answer) return failure('班级已切换。')
        if (!answer.success) return refuse(answer.message)
        if (!answer.roster.students.length) return refuse('当前班级没有可点名的学生。')
        roster = answer.roster
      }
      const { window, created } = popup.open()
      if (created) await untilLoaded(window)
      return { success: true }
    } catch (error) {
      console.error('[tray-random-call]', error)
      // A half-opened window is removed, so the next call starts with a new one.
      popup.current()?.destroy()
      return refuse('随机点名启动失败。')
    }
  }

  function refuse(message: string): Outcome {
    console.warn('[tray-random-call]', message)
    // Not awaited: the caller has its answer while the box is still open.
    dialog
      .showMessageBox({ type: 'warning', title: TITLE, message, buttons: [BUTTON_OK], noLink: true })
      .catch((error) => console.error('[tray-random-call] message not shown:', error))
    return failure(message)
  }

  return {
    /** Opens the popup or brings it forward. A second call meanwhile waits for the same popup. */
    showTrayRandomCallPopup: oneAtATime(open),
    close: popup.close,
  }
}

/** In the middle of the display; larger on a large board without display scaling, as the main window is. */
function popupBounds({ bounds, workArea }: { bounds: Rectangle; workArea: Rectangle }): Rectangle {
  // At scale 1 on a work area of 1920 × 1040 at 0, 0 the popup is 460 × 490 and stands at x 730, y
  // 275. A smaller work area caps the size.
  const scale = screenScale(bounds)
  const width = Math.min(Math.round(460 * scale), workArea.width)
  const height = Math.min(Math.round(490 * scale), workArea.height)
  return {
    x: Math.round(workArea.x + (workArea.width - width) / 2),
    y: Math.round(workArea.y + (workArea.height - height) / 2),
    width,
    height,
  }
}

/** Resolves when the page has loaded, or when the popup was closed meanwhile. */
function untilLoaded(window: BrowserWindow): Promise<void> {
  // Whichever event comes first decides. Without `closed`, a popup shut while loading would leave
  // `open` waiting; a failed load rejects and ends in its `catch`.
  return new Promise((resolve, reject) => {
    window.webContents.once('did-finish-load', () => resolve())
    window.webContents.once('did-fail-load', (_event, code, reason) => reject(new Error(`${reason} (${code})`)))
    window.once('closed', () => resolve())
  })
}
