import { app, BrowserWindow } from 'electron'
import type { createConnection } from '../../connection/main'
import type { Core } from '../../desktop/main/core'
import type { MainWindowControl } from '../../desktop/main/main-window'
import { type ClientStart, giveUp } from '../../desktop/main/process'
import type { StartupPolicy } from '../../desktop/main/startup-policy'
import { decideLogin, savedCredential } from './login-decision'
import { UNATTENDED } from './logon-task'
import { runPackageCheck } from './package-check'

/** Once all features stand: what the client does when the platform is ready, when it is started again, and at its end. */
export function runClient(
  core: Core,
  { manifest, switches, environment }: ClientStart,
  {
    mainWindow,
    startupPolicy,
    connection,
  }: { mainWindow: MainWindowControl; startupPolicy: StartupPolicy; connection: ReturnType<typeof createConnection> },
): void {
  app.on('second-instance', (_event, commandLine) => {
    // A fallback start at logon must not disturb a running classroom.
    if (commandLine.includes(UNATTENDED)) return
    console.log('[startup] started again: showing what is there')
    if (!mainWindow.showMainWindowAndHideFloating()) connection.login.showLoginWindow()
  })
  app.on('window-all-closed', () => {
    connection.stop()
    if (core.platform !== 'darwin') app.quit()
  })
  app.on('before-quit', core.quit.onNotice)

  async function whenReady() {
    connection.start()
    if (switches.packageCheck) core.clock.after(2000, () => app.exit(checkPackage()))
    await decideLogin({
      policy: startupPolicy,
      ignoreSavedLogin: switches.showLoginWindow,
      authSession: connection.authSession,
      prepareLogin: connection.prepareLogin,
      readAuthData: connection.readAuthData,
      refreshSchool: connection.refreshCachedAuthSchoolForSelectedClass,
      openLoginWindow: connection.login.createLoginWindow,
      openMainWindowWithAuth: connection.login.openMainWindowWithAuth,
      connect: connection.login.connect,
      verifyCredential: connection.login.verifyToken,
      random: Math.random,
    })
    // macOS keeps a program without windows, and its icon brings it back.
    app.on('activate', () => {
      if (BrowserWindow.getAllWindows().length) return
      if (savedCredential(connection.readAuthData())) {
        connection.login.openMainWindowWithAuth()
        connection.login.connect()
      } else connection.login.createLoginWindow()
    })
  }

  const checkPackage = () =>
    runPackageCheck(
      { ...core, manifest, server: connection.server, resourcesFolder: process.resourcesPath },
      environment.V2_PACKAGE_CHECK_OUTPUT,
    )

  app
    .whenReady()
    .then(whenReady)
    .catch((error) => {
      // What is on the screen goes on: the class has more of it than of a client that ends.
      if (mainWindow.current()) console.error('[startup] not complete:', error)
      else giveUp(error)
    })
}
