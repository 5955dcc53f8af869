import { app, screen } from 'electron'
import { createBroadcast } from './broadcast/main'
import { createClassData } from './class-data/main'
import { createConnection } from './connection/main'
import { createBroadcastFrames } from './connection/main/frame-dispatcher-broadcasts'
import { createDashboard } from './dashboard/main'
import { createCore, createMainWindow } from './desktop/main'
import { decideLogin } from './desktop/main/login-decision'
import { runPackageCheck } from './desktop/main/package-check'
import { prepareProcess } from './desktop/main/process'
import { createQuitSequence } from './desktop/main/quit'
import { normalWindowBounds } from './desktop/main/window-bounds'
import { createMedia } from './media/main'
import { requestTeacherApprovalBeforeExit } from './remote-control/main/exit-flow'
import { createSpeech } from './speech/main'
import { createDisplaySettings } from './wallpaper/main/display-settings'
import { createWidgets } from './widgets/main'

const appFolder = __dirname

try {
  const prepared = prepareProcess({ appFolder })
  if (prepared) startClient(prepared)
  else app.exit(0)
} catch (error) {
  // Half a client would hold the single-instance lock and show nothing.
  console.error('[startup]', error)
  app.exit(1)
}

function startClient({ manifest, identity, userData }: NonNullable<ReturnType<typeof prepareProcess>>) {
  const packageCheck = process.argv.includes('--v2-package-check')
  const quit = createQuitSequence({
    quit: () => app.quit(),
    restores: [],
    cleanUps: [() => broadcast.clearBroadcastDisplay(), () => speech.close(), () => classData.stop(), () => connection.stop()],
  })
  const core = createCore({ identity, userData, appFolder, isQuiting: quit.isQuiting, stateWindows: () => [mainWindow.current()] })
  const displaySettings = createDisplaySettings(core)
  const widgets = createWidgets(core)

  const quitWithApproval = () =>
    void requestTeacherApprovalBeforeExit('quit_app', () => {
      quit.begin()
      app.quit()
    })
  const { mainWindow, startupPolicy } = createMainWindow(core, {
    identity,
    widgets,
    displaySettings,
    isLocked: () => false,
    onCreated: (window) => dashboard.observeWindow(window),
    tray: { randomCall: () => {}, quit: quitWithApproval },
  })
  const dashboard = createDashboard(core, { mainWindow, isLocked: () => false, ...widgets })
  core.channels.hear('quit-app', core.senders.anyPage, quitWithApproval)
  core.channels.answer('get-welcome-quote-settings', core.senders.anyPage, displaySettings.getWelcomeQuoteSettingsSync)

  const connection = createConnection(core, {
    identity,
    environment: process.env,
    mainWindow,
    loginWindow: {
      bounds: () => normalWindowBounds(screen.getPrimaryDisplay().workArea, 'login'),
      hidden: packageCheck,
      closeWelcomeWallpaperWindow: () => {},
      quit: () => app.quit(),
    },
    applyLoginChoices({ wallpaper, courseDisplay }) {
      displaySettings.persistWelcomeQuoteSettingsSync({
        enableCourseDisplay: courseDisplay,
        ...(wallpaper !== null && { welcomeWallpaperMode: wallpaper }),
      })
    },
    requestTeacherApprovalBeforeExit,
    remoteShutdown: () => ({ plan: null, countdownDeadline: null, reportedAt: new Date().toISOString() }),
    remoteClassroom: () => ({ supported: false }),
  })
  const classData = createClassData(core, {
    connection,
    mainWindow,
    displaySettings,
    recordHomeRenderStatus: process.argv.includes('--show-main-window'),
  })
  const broadcast = createBroadcast(core, connection, {
    media: createMedia(core, connection),
    classData,
    setWallpaper: async () => ({ success: false, message: '壁纸设置未完成' }),
    markConfirmed: () => {},
    showStudentPointsReward: () => false,
  })
  const speech = createSpeech(core, connection, { isLocalReminder: (window) => broadcast.broadcastPriority(window) === 'local-recurring' })
  broadcast.on('localPlaybackInterrupted', ({ windows }) => {
    if (windows) void speech.stopDesktopTtsPlayback()
  })
  connection.onFrame(
    'broadcast.message',
    createBroadcastFrames({
      clock: core.clock,
      readAuthData: connection.readAuthData,
      broadcasts: broadcast,
      localReminders: { shouldSuppressRemoteBroadcast: () => false, noteRemoteBroadcastProcessed: () => {} },
      executeRemoteSystemControlAction: async () => ({ success: false, message: '本机还不能执行此指令' }),
    }),
  )

  app.on('second-instance', (_event, commandLine) => {
    // A fallback start at logon must not disturb a running classroom.
    if (commandLine.includes('--tvr-unattended-startup')) return
    if (!mainWindow.showMainWindowAndHideFloating()) connection.showLoginWindow()
  })
  app.on('window-all-closed', () => {
    connection.stop()
    if (process.platform !== 'darwin') app.quit()
  })
  app.on('before-quit', quit.onNotice)

  void app.whenReady().then(async () => {
    connection.start()
    if (packageCheck) core.clock.after(2000, () => app.exit(checkPackage()))
    await decideLogin({
      policy: startupPolicy,
      ignoreSavedLogin: process.argv.includes('--show-login-window'),
      authSession: connection.authSession,
      readAuthData: connection.readAuthData,
      refreshSchool: connection.refreshCachedAuthSchoolForSelectedClass,
      openLoginWindow: connection.createLoginWindow,
      openMainWindowWithAuth: connection.login.openMainWindowWithAuth,
      verifyCredential: connection.verifyToken,
      random: Math.random,
    })
  })

  const checkPackage = () =>
    runPackageCheck(
      {
        ...core,
        manifest,
        name: core.displayName,
        server: connection.server.getServerOrigin(),
        gateway: connection.server.serverConfig.gatewayUrl,
        resourcesFolder: process.resourcesPath,
      },
      process.env.V2_PACKAGE_CHECK_OUTPUT,
    )
}
