import { type BrowserWindow, screen } from 'electron'
import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import { createTopmost } from '../../desktop/main/topmost'
import { fields, text } from '../../desktop/shared/read'
import type { Media } from '../../media/main'
import { normalizeGatewayMessage } from '../shared/broadcast-message'
import { broadcastMetadata } from '../shared/broadcast-sender'
import { createBroadcastCatchUp } from './broadcast-catch-up'
import { type BroadcastFrameNeeds, createBroadcastFrames } from './broadcast-frames'
import { type BroadcastIntakeNeeds, createBroadcastIntake } from './broadcast-intake'
import { createBroadcastWindows } from './broadcast-windows'
import { createDeliveryConfirmation, type DeliveryConfirmationNeeds } from './delivery-confirmation'
import { createBroadcastDisplayQueue } from './desktop-broadcast-queue'
import { createDisplayIntake } from './display-intake'
import { displayPreferencesChannels } from './display-preferences'
import { createFeedbackWindow } from './feedback-window'
import { createFileAddress } from './file-address'
import { createProcessedBroadcasts } from './processed-broadcasts'
import { createTeacherProfiles } from './teacher-profiles'

type DisplayIntakeNeeds = Parameters<typeof createDisplayIntake>[0]

export interface BroadcastNeeds
  extends Pick<BroadcastIntakeNeeds, 'classData' | 'setWallpaper'>,
    Pick<BroadcastFrameNeeds, 'executeRemoteSystemControlAction' | 'localReminders'>,
    Pick<DisplayIntakeNeeds, 'showStudentPointsReward'>,
    Pick<DeliveryConfirmationNeeds, 'markConfirmed'> {
  connection: Connection
  media: Pick<Media, 'receiveFile'>
}

/** What teachers and the school send to the class, from its arrival to the class's answer. */
export function createBroadcast(core: Core, needs: BroadcastNeeds) {
  const { clock, settings, channels, senders, announcer, isQuiting } = core
  const { connection } = needs
  const { server } = connection

  const reinforceWindowTopmost = createTopmost(clock)
  const teacherProfiles = createTeacherProfiles({ ...core, connection })

  const windows = createBroadcastWindows({
    core,
    queue: () => queue,
    primaryDisplay: () => screen.getPrimaryDisplay(),
    reinforceWindowTopmost,
  })
  const queue = createBroadcastDisplayQueue<BrowserWindow>({
    show: windows.showBroadcastWindow,
    onError: (error) => console.warn('[broadcast] unable to open queued display:', error),
    now: clock.now,
  })
  const display = createDisplayIntake({
    ...needs,
    ...teacherProfiles,
    clock,
    isQuiting,
    fileAddress: createFileAddress({
      legacyHost: () => text(settings.getSync('legacyFileServer')),
      currentHost: () => server.serverConfig.host,
      resolveServerUrl: server.resolveServerUrl,
    }),
    receiveFile: needs.media.receiveFile,
    enqueue: queue.enqueue,
    showBroadcastWindow: windows.showBroadcastWindow,
  })
  const processed = createProcessedBroadcasts(core)
  const intake = createBroadcastIntake({ ...needs, clock, processed, processMessageData: display.processMessageData })
  const catchUpDesktopBroadcasts = createBroadcastCatchUp({ ...intake, connection, clock, settings })
  const feedbackWindow = createFeedbackWindow({ ...core, reinforceWindowTopmost })
  const confirmDelivery = createDeliveryConfirmation({ ...needs, ...feedbackWindow, announcer, windows, queue })
  channels.hear('confirm-message', senders.page('feedback', 'fullscreen'), async (feedback, { window }) => {
    const message = feedbackWindow.answeredIn(window) ?? windows.live().find((one) => one.window === window)?.message
    if (message) await confirmDelivery(feedback, message)
  })

  displayPreferencesChannels(core)
  channels.hear('show-message', senders.anyPage, (message) => {
    const record = { ...fields(message), metadata: { ...broadcastMetadata(message), ...fields(message) } }
    display.processMessageData(normalizeGatewayMessage(record, { classId: connection.classId(), now: clock.now() }))
  })
  channels.hear('open-image-viewer', senders.page('banner', 'popup'), (message, { window }) => {
    const asking = windows.live().find((one) => one.window === window)
    if (!asking) return
    queue.enqueue({ ...message, displayMode: 'fullscreen', display_mode: 'fullscreen' }, { next: true })
    windows.close(asking)
  })

  /** Empties the screen, so that nothing of one login is seen by the next. */
  function clearBroadcastDisplay() {
    display.clear()
    queue.clear()
    windows.closeLowPriorityBroadcastWindows()
    // Those that somebody has put aside.
    windows.live().forEach(windows.close)
    feedbackWindow.close()
  }

  connection.onLogin('left', clearBroadcastDisplay)
  connection.onGateway('opened', teacherProfiles.rememberTeacherProfile)
  connection.onFrame('broadcast.message', createBroadcastFrames({ ...needs, clock, intake, processed }))
  connection.onFrame('teacher.profile.updated', teacherProfiles.applyTeacherProfileUpdate)
  connection.onFrame('identity:accepted', () => void catchUpDesktopBroadcasts())

  return {
    processMessageData: display.processMessageData,
    on: windows.on,
    closeLowPriorityBroadcastWindows: windows.closeLowPriorityBroadcastWindows,
    /** The priority of the broadcast that a window shows; undefined for any other window. */
    broadcastPriority: (window: BrowserWindow | null) => windows.live().find((one) => one.window === window)?.priority,
    /** Whether something that people sent is on the screen or about to be: reminders of this PC wait for it. */
    visibleImmediateBroadcastExists: () =>
      queue.busy() ||
      display.hasWaitingPictures() ||
      windows.live().some(({ priority, window }) => priority === 'immediate' && !window.isMinimized()),
    /** At quitting; harmless when repeated. */
    stop() {
      clearBroadcastDisplay()
      processed.writeProcessedBroadcasts()
    },
  }
}

export type Broadcast = ReturnType<typeof createBroadcast>
