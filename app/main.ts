import { app } from 'electron'
import { createBroadcast } from './broadcast/main'
import { createClassData } from './class-data/main'
import { createClassTools } from './class-tools/main'
import { createConnection } from './connection/main'
import { createDashboard } from './dashboard/main'
import { createCore, createDesktop } from './desktop/main'
import { type ClientStart, prepareProcess } from './desktop/main/process'
import { createQuitSequence } from './desktop/main/quit'
import { giveUp, runClient } from './desktop/main/run-client'
import { createMedia } from './media/main'
import { createRemoteControl } from './remote-control/main'
import { createSpeech } from './speech/main'
import { createWallpaper } from './wallpaper/main'
import { createWidgets } from './widgets/main'

try {
  const start = prepareProcess({ appFolder: __dirname })
  if (start) startClient(start)
  else app.exit(0)
} catch (error) {
  giveUp(error)
}

/** What the client is made of, in the order in which it comes up. */
function startClient(start: ClientStart) {
  const quit = createQuitSequence({
    quit: () => app.quit(),
    restores: [],
    cleanUps: [() => broadcast.stop(), () => speech.stop(), () => classData.stop(), () => connection.stop()],
  })
  const core = createCore({ ...start, isQuiting: quit.isQuiting, stateWindows: () => [mainWindow.current()] })
  const remoteControl = createRemoteControl(core, quit)
  const wallpaper = createWallpaper(core)
  const widgets = createWidgets(core)
  const { mainWindow, startupPolicy } = createDesktop(core, {
    ...start,
    ...wallpaper,
    ...remoteControl,
    widgets,
    onCreated: (window) => dashboard.observeWindow(window),
    randomCall: () => void classTools.showTrayRandomCallPopup(),
  })
  const dashboard = createDashboard(core, { mainWindow, ...remoteControl, ...widgets })

  const connection = createConnection(core, { ...start, ...wallpaper, ...widgets, ...remoteControl, mainWindow })
  const classData = createClassData(core, {
    ...wallpaper,
    connection,
    recordHomeRenderStatus: start.switches.showMainWindow,
  })
  const classTools = createClassTools(core, { connection, classData })
  const media = createMedia(core, { connection, mainWindow })
  const broadcast = createBroadcast(core, {
    ...wallpaper,
    ...remoteControl,
    connection,
    classData,
    media,
    localReminders: { shouldSuppressRemoteBroadcast: () => false, noteRemoteBroadcastProcessed: () => {} },
    markConfirmed: () => {},
    showStudentPointsReward: () => false,
  })
  const speech = createSpeech(core, { connection, broadcast })

  runClient(core, start, { quit, mainWindow, startupPolicy, connection })
}
