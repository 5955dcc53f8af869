import { createAiAssistant } from './ai-assistant/main'
import { createAttendance } from './attendance/main'
import { createBroadcast } from './broadcast/main'
import { createClassData } from './class-data/main'
import { createClassTools } from './class-tools/main'
import { createClassroomMode } from './classroom-mode/main'
import { createConfirmations } from './confirmations/main'
import { createConnection } from './connection/main'
import { createContact } from './contact/main'
import { createDashboard } from './dashboard/main'
import { createDataCollection } from './data-collection/main'
import { createCore, createDesktop } from './desktop/main'
import type { ClientStart } from './desktop/main/process'
import { createEdgeShortcuts } from './edge-shortcuts/main'
import { createExam } from './exam/main'
import { createHomework } from './homework/main'
import { createHygiene } from './hygiene/main'
import { createInbox } from './inbox/main'
import { createMedia } from './media/main'
import { createPaperGrading } from './paper-grading/main'
import { createPoints } from './points/main'
import { createQuestions } from './questions/main'
import { createQuiz } from './quiz/main'
import { createRegistrations } from './registration/main'
import { createRemoteControl } from './remote-control/main'
import { createSmartAttendance } from './smart-attendance/main'
import { createSpeech } from './speech/main'
import { createStartup } from './startup/main'
import { runClient } from './startup/main/run-client'
import { createTimedPlayback } from './timed-playback/main'
import { createUpdates } from './updates/main'
import { createViolations } from './violations/main'
import { createDisplaySettings, createWallpaper } from './wallpaper/main'
import { createWelcome } from './welcome/main'
import { createWidgets } from './widgets/main'

/** What the client is made of, in the order in which it comes up. Each feature joins the ones above it. */
export function startClient(start: ClientStart) {
  const core = createCore(start)
  const displaySettings = createDisplaySettings(core)
  const { mainWindow, startupPolicy } = createDesktop(core, { start, displaySettings })

  createStartup(core, { start, startupPolicy, displaySettings })
  const connection = createConnection(core, { start, mainWindow })
  createDashboard(core, { mainWindow })
  const remoteControl = createRemoteControl(core, { start, connection, mainWindow })
  const classData = createClassData(core, { connection, start })
  createClassTools(core, { connection, classData })
  const confirmations = createConfirmations(core, { connection, classData })
  const registrations = createRegistrations(core, { connection })
  const attendance = createAttendance(core, { connection, classData, confirmations, registrations })
  createHygiene(core, { connection, classData, confirmations })
  createViolations(core, { registrations })
  createDataCollection(core, { connection })
  createHomework(core, { connection, classData, registrations })
  createExam(core, { connection, mainWindow })
  createContact(core, { connection })
  const media = createMedia(core, { connection, classData, mainWindow, remoteControl })
  const broadcast = createBroadcast(core, { connection, classData, media, remoteControl })
  createPoints(core, { start, connection, broadcast, registrations })
  createInbox(core, { connection, broadcast, media })
  const speech = createSpeech(core, { connection, broadcast })
  createTimedPlayback(core, { connection, classData, broadcast, speech })
  createSmartAttendance(core, { start, connection, remoteControl, registrations, attendance })

  const widgets = createWidgets(core, { broadcast, connection, classData, displaySettings, mainWindow, speech })
  const welcome = createWelcome(core, { connection, classData, displaySettings, mainWindow, start })
  const updates = createUpdates(core, { start, connection, mainWindow, remoteControl })

  const wallpaper = createWallpaper(core, {
    broadcast,
    classData,
    connection,
    displaySettings,
    mainWindow,
    media,
    start,
    updates,
    welcome,
    widgets,
  })
  const questions = createQuestions(core, { connection, wallpaper, widgets })
  createAiAssistant(core, { connection })
  createPaperGrading(core, { connection, classData, mainWindow, questions, remoteControl })
  createQuiz(core, { start, connection, classData, mainWindow, questions, widgets })
  createClassroomMode(core, { connection, classData, media, remoteControl, wallpaper, widgets })
  createEdgeShortcuts(core, { connection, mainWindow, widgets, wallpaper: wallpaper.control })

  runClient(core, start, { mainWindow, startupPolicy, connection })
}
