/*
 * Follows a class through login, restart and logout, and checks the order in which windows and
 * listeners are told. A helper builds the login on a fake connection and writes window calls and
 * login events into one log, so their order can be compared as a whole. The logout test leaves
 * that helper out and drives the channel handlers directly, with a teacher's approval that it can
 * hold back.
 */
import assert from 'node:assert/strict'
import { EventEmitter } from 'node:events'
import { type TestContext, test } from 'node:test'
import type { BrowserWindow } from 'electron'
import { createFakeConnection } from '../../../test/fake-connection'
import type { Channels } from '../../desktop/main/channels'
import { createAnnouncer } from '../../desktop/main/pushes'
import { createCurrentLogin, type LoginEvents } from './current-login'
import { logoutChannels } from './logout'

const AUTH = { token: '春风', sessionToken: 'k3y', classId: 7, loginTime: '2026-09-01T00:00:00.000Z' }

function openDesktop(context: TestContext, { show = false } = {}) {
  const connection = createFakeConnection(context)
  const log: string[] = []
  // The page counts as loading until `finishLoading`, so what waits for it can be told from what
  // does not.
  let loading = true
  const page = Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    isLoadingMainFrame: () => loading,
    getURL: () => 'file:///dashboard-shell.html',
    get mainFrame() {
      return { framesInSubtree: [{ send: (name: string, said: { classId?: unknown }) => log.push(`${name} ${said.classId}`) }] }
    },
  })
  let window: BrowserWindow | null = null
  const login = createCurrentLogin({
    ...connection,
    announcer: createAnnouncer({ allWindows: () => [], allContents: () => [] }),
    senders: { page: () => () => false },
    mainWindow: {
      // Null until `createMainWindow` has run, so settling the main window before creating it
      // would do nothing.
      current: () => window,
      createMainWindow() {
        log.push('main window')
        window = { isDestroyed: () => false, webContents: page } as unknown as BrowserWindow
      },
      // `push` returns the new length, so this logs and also gives the `true` that the caller's
      // type asks for.
      hideMainWindowAndRestoreFloating: () => log.push('floating widgets') > 0,
      scheduleMinimizeMainToFloatingAfterLoad: () => void log.push('up or away'),
      comesUpAtStart: () => show,
    },
    isPcKnown: () => true,
    takeLoginChoices: () => ({ wallpaper: null, courseDisplay: false }),
    closeLoginWindow: () => log.push('login window closed'),
  })
  login.on('connect', ({ classId }) => log.push(`gateway ${classId}`))
  login.on('disconnect', () => log.push('gateway stopped'))
  for (const moment of ['left', 'entered', 'restored', 'loggedOut'] satisfies (keyof LoginEvents)[])
    login.on(moment, () => log.push(moment))
  return {
    ...connection,
    login,
    log,
    // The flag falls before the event, so that whoever asks the page again finds it loaded. The
    // step of 0 ms then runs the timer that settles the window.
    async finishLoading() {
      loading = false
      page.emit('did-stop-loading')
      await connection.clock.advance(0)
    },
  }
}

test('a new login opens the main window before the login window closes, and a logout ends everything', async (context) => {
  const { login, log, authSession, clock, finishLoading } = openDesktop(context)
  const scope = authSession.beginLogin()
  assert.equal(
    login.completeDesktopLogin(scope, AUTH, () => log.push('answered')),
    true,
  )
  // A scope that has already been committed is refused before any event is told, so class 7 stays
  // and the log gains nothing.
  assert.equal(login.completeDesktopLogin(scope, { ...AUTH, classId: 8 }), false)
  assert.equal(login.classId(), 7)
  await clock.advance(1000)
  await finishLoading()
  // `splice(0)` also empties the log, so the next check sees the logout alone. `left` comes first
  // even though nobody was logged in before.
  assert.deepEqual(log.splice(0), ['left', 'entered', 'answered', 'gateway 7', 'main window', 'login window closed', 'up or away'])

  const current = authSession.capture()
  login.invalidateLoginWork({ fromCourseCard: false })
  assert.deepEqual(log, ['left', 'loggedOut', 'gateway stopped'])
  assert.deepEqual([login.classId(), authSession.isCurrent(current)], [null, false])
})

test('a teacher who allows a logout late logs out the class that has asked, and no other', async (context) => {
  const { authSession, savedLogin } = createFakeConnection(context, { auth: AUTH })
  const presses = new Map<string, () => unknown>()
  let allow: () => unknown = () => {}
  const loggedOut: unknown[] = []
  // Records the class that is saved at the moment of the logout. It removes nothing, so class 7 is
  // still logged in for the second request.
  const logOut = () => void loggedOut.push(savedLogin.readAuthData()?.classId)
  logoutChannels({
    channels: { hear: (name: string, _from: unknown, hear: () => unknown) => presses.set(name, hear) } as unknown as Channels,
    senders: { anyPage: () => true },
    authSession,
    logout: { performLogoutAccount: logOut, performCourseCardLogout: logOut },
    supervision: { requestTeacherApprovalBeforeExit: async (_type, action) => void (allow = action) },
  })
  presses.get('logout')?.()
  // The approval comes while the same class is logged in, so this one goes through.
  allow()
  presses.get('logout-account')?.()
  authSession.commit(authSession.beginLogin(), { ...AUTH, classId: 8 })
  // The request came from class 7, but class 8 has logged in since. Had the approval still
  // counted, the list would also hold 8.
  allow()
  assert.deepEqual(loggedOut, [7])
})

test('at a start with a saved login the widgets do not wait for the main window’s page', async (context) => {
  const { login, log, savedLogin, clock } = openDesktop(context)
  // Without a saved login nothing is opened or told, which the complete log at the end confirms.
  assert.equal(login.openMainWindowWithAuth(), false)
  savedLogin.writeAuthData(AUTH)
  assert.equal(login.openMainWindowWithAuth(), true)
  await clock.advance(0)
  login.connect()
  // The page never finishes loading here, so `up or away` is missing while the widgets are already
  // there. The gateway comes last because `connect` is a separate call.
  assert.deepEqual(log, ['main window', 'restored', 'floating widgets', 'gateway 7'])
})
