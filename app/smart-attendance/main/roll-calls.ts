import type { BrowserWindow } from 'electron'
import type { Core } from '../../desktop/main/core'
import type { createFeatureWindow } from '../../desktop/main/feature-window'
import { sendWhenLoaded } from '../../desktop/main/pushes'
import { failure, type Outcome } from '../../desktop/shared/outcome'
import { fields } from '../../desktop/shared/read'
import { type OwnClass, parseSmartAttendancePayload, runsByItself, type SmartAttendanceSession, sessionOf } from '../shared/session'
import type { FailureReport } from './school-reports'

export type RollCalls = ReturnType<typeof createRollCalls>

const NO_SESSION: Outcome = failure('智能考勤缺少会话ID')

/**
 * The windows in which rolls are taken: one that people see, and a hidden one for each session of the school that runs by
 * itself. The hidden ones close themselves when they are done.
 */
export function createRollCalls({
  openPage,
  placement,
  announcer,
  own,
  reportFailure,
  keepOneWindow,
}: Pick<Core, 'openPage' | 'placement' | 'announcer'> & {
  keepOneWindow: typeof createFeatureWindow
  own: () => OwnClass
  reportFailure: (failure: FailureReport) => Promise<unknown>
}) {
  /** What each window is told, now and after each load of its page. */
  const sessions = new WeakMap<BrowserWindow, SmartAttendanceSession>()
  const told = new WeakMap<BrowserWindow, SmartAttendanceSession>()
  const hidden = new Map<string, BrowserWindow>()

  const visible = keepOneWindow(() =>
    openPage({
      page: 'smart-attendance',
      options: {
        ...placement.fitBusinessWindowOptions({ width: 1600, height: 960, minWidth: 960, minHeight: 640 }),
        title: '智能考勤',
        frame: false,
        webPreferences: { backgroundThrottling: false },
      },
      onLoaded: tell,
    }),
  )
  announcer.addStateWindow(visible.current)

  function tell(window: BrowserWindow) {
    const session = sessions.get(window)
    if (!session) return
    told.set(window, session)
    announcer.pushToWindow(window, 'smart-attendance-session', session)
  }

  /** Gives a window its session. A page that is still loading is told by itself once it is there. */
  function give(window: BrowserWindow, session: SmartAttendanceSession, isNew: boolean) {
    sessions.set(window, session)
    if (!isNew) sendWhenLoaded(window, () => told.get(window) === sessions.get(window) || tell(window))
  }

  function openHidden(session: SmartAttendanceSession): BrowserWindow {
    const window = openPage({
      page: 'smart-attendance',
      options: {
        width: 980,
        height: 720,
        show: false,
        skipTaskbar: true,
        title: '智能考勤自动模式',
        webPreferences: { backgroundThrottling: false },
      },
      onLoaded: tell,
    })
    const { sessionId } = session
    hidden.set(sessionId, window)
    window.once('closed', () => {
      if (hidden.get(sessionId) === window) hidden.delete(sessionId)
    })
    /** Tells the school why a hidden roll call has ended, and lets its session be started again. */
    const fail = (reason: string) => {
      if (hidden.get(sessionId) !== window) return
      console.error('[smart-attendance] an automatic roll call has ended:', reason)
      const { classId, snapshotOnly } = sessions.get(window) ?? session
      window.destroy()
      const phase = snapshotOnly ? 'snapshot_flow' : 'auto_flow'
      reportFailure({ sessionId, classId, phase, message: '智能考勤页面意外退出，请重新发起' }).catch((error) =>
        console.error('[smart-attendance] the school does not know of it:', error),
      )
    }
    window.webContents.once('did-fail-load', (_event, _code, reason) => fail(reason))
    window.webContents.once('render-process-gone', (_event, { reason }) => fail(reason))
    return window
  }

  function openSmartAttendanceWindow(said: unknown): Outcome {
    const session = sessionOf(fields(said), own())
    if (!session.manualMode && !session.sessionId) return NO_SESSION
    const { window, created } = visible.open()
    give(window, session, created)
    return { success: true }
  }

  function openSmartAttendanceAutoSession(said: unknown): Outcome {
    const session = sessionOf(fields(said), own(), { hidden: true })
    if (!session.sessionId) return NO_SESSION
    const running = hidden.get(session.sessionId)
    give(running ?? openHidden(session), session, !running)
    return { success: true }
  }

  return {
    openSmartAttendanceManualWindow: () => openSmartAttendanceWindow({ mode: 'manual', manualMode: true }),

    /** Starts a roll call for a teacher: in a window for somebody at the board, or by itself in a hidden one. */
    start(command: unknown): Outcome {
      const said = parseSmartAttendancePayload(command)
      return runsByItself(said) ? openSmartAttendanceAutoSession(said) : openSmartAttendanceWindow(said)
    },

    /** Takes a photo of the room for a teacher. */
    snapshot: (command: unknown) =>
      openSmartAttendanceAutoSession({ ...parseSmartAttendancePayload(command), mode: 'snapshot', snapshotOnly: true }),

    /** Ends all roll calls, whatever session the teacher has named. */
    closeSmartAttendanceWindow(): Outcome {
      const open = [visible.current(), ...hidden.values()]
      hidden.clear()
      for (const window of open) {
        announcer.pushToWindow(window, 'smart-attendance-stop')
        window?.close()
      }
      return { success: true }
    },
  }
}
