/*
 * Builds the parts of the live connection and ties them together through events and callbacks.
 * Login events start and stop the gateway, whose payloads go to the frame dispatcher; handlers
 * registered there report greetings and pongs back to the gateway. Gateway status goes to the
 * windows and to the manual reconnect, which the repair uses in turn. The parts share the school
 * access and one device identity, so the order of construction follows what each part takes from
 * the earlier ones. The returned object is how the rest of the client reaches all this.
 */
import { readFileSync } from 'node:fs'
import os from 'node:os'
import { dialog, powerMonitor, powerSaveBlocker } from 'electron'
import type { Core } from '../../desktop/main/core'
import type { ClientStart } from '../../desktop/main/process'
import { text } from '../../desktop/shared/read'
import { createConnectionDiagnostics } from './connection-diagnostics'
import { createConnectionRepair, createRepairReset } from './connection-repair'
import { createDeviceIdentity } from './device-identity'
import { createDeviceRegistration } from './device-registration'
import { createDuplicateLogin } from './duplicate-login'
import { createFrameDispatcher } from './frame-dispatcher'
import { createGateway } from './gateway'
import { gatewayChannels } from './gateway-channels'
import { createGatewayWatch } from './gateway-watch'
import { createHeartbeat } from './heartbeat'
import { createHurry } from './hurry'
import type { Login } from './login'
import { createManualReconnect } from './manual-reconnect'
import type { SchoolAccess } from './school-access'
import { createSchoolRefresh } from './school-refresh'
import { createSystemInfo } from './system-info'

/** Makes the PC one of the school's devices, with the name by which it is known there and the live connection between them. */
export function createLiveConnection(
  core: Core,
  { start, school, login }: { start: Pick<ClientStart, 'environment'>; school: SchoolAccess; login: Login },
) {
  const { clock, settings, announcer, platform, version } = core
  const { server, routes, authSession, readAuthData, openSocket } = school
  const { classId } = login

  const readText = (path: string) => readFileSync(path, 'utf8')
  const systemInfo = createSystemInfo({ platform, os, version, settings, environment: start.environment, readText })
  const deviceIdentity = createDeviceIdentity({ ...school, version })
  const registration = createDeviceRegistration({ ...school, deviceIdentity, systemInfo })
  const heartbeat = createHeartbeat({ ...school, classId, deviceIdentity, registration, systemInfo })
  const sendDeviceHeartbeat = () => void heartbeat.sendDesktopDeviceHeartbeat()
  // Made before the gateway, which takes its payload handler; the handlers that need the gateway
  // are registered further down, once it exists.
  const frames = createFrameDispatcher(school)
  const gateway = createGateway({
    ...school,
    classId,
    registration,
    sendDeviceHeartbeat,
    handleGatewayPayload: frames.handleGatewayPayload,
    clientVersion: version,
    osArch: process.arch,
  })
  routes.join(gateway)
  // Passes on the login just made, whereas connectAnew calls endOwnWait without one.
  login.on('entered', (auth) => registration.endOwnWait(auth))
  login.on('connect', gateway.startRealtimeGatewayConnection)
  login.on('disconnect', gateway.stopRealtimeGatewayConnection)
  login.on('left', heartbeat.resetDesktopHeartbeat)

  const { handleDesktopClassAlreadyOnline } = createDuplicateLogin({
    clock,
    authSession,
    leaveGateway() {
      gateway.publishRealtimeGatewayStatus('duplicate-login')
      gateway.stopRealtimeGatewayConnection()
    },
    showMessageBox: (options) => dialog.showMessageBox(options),
    performLogoutAccount: login.performLogoutAccount,
  })
  // The same news can come from a heartbeat, from the gateway or as a frame, and all three lead to
  // one handler.
  heartbeat.on('alreadyOnline', handleDesktopClassAlreadyOnline)
  gateway.on('alreadyOnline', handleDesktopClassAlreadyOnline)
  frames.handle('class.already.online', ({ message }) => handleDesktopClassAlreadyOnline(text(message)))
  frames.hearAll(gateway.noteInbound)
  frames.handle('identity:accepted', gateway.noteIdentityAccepted)
  frames.handle('pong', gateway.notePong)
  // This version is the one named in the frame and hides the client's own from the outer scope.
  frames.handle('desktop.update.queued', ({ version, maxConcurrentDownloads, retryAfterSeconds }) =>
    console.info('[update] queued by the server:', { version, maxConcurrentDownloads, retryAfterSeconds }),
  )

  // Ends the rests of the routes and the registration's own wait before the restart, so that the
  // new attempt does not run into pauses left by earlier failures. Both the hurried and the manual
  // reconnect go through here, and both get the result of the restart.
  function connectAnew(): boolean {
    routes.endRests()
    registration.endOwnWait()
    return gateway.restart()
  }
  const connectSooner = createHurry({ clock, isResting: gateway.isResting, connect: connectAnew })
  const manualReconnect = createManualReconnect({
    clock,
    start: connectAnew,
    lastFailure: gateway.lastFailure,
    publish: (state) => announcer.notifyRendererWindows('desktop-manual-reconnect-status', state),
  })
  // Lets a manual reconnect follow what becomes of the attempt it started; the next listener
  // passes the same status to the windows.
  gateway.on('status', manualReconnect.observe)
  gateway.on('status', (status) => announcer.notifyRendererWindows('realtime-gateway-status', status))

  const getStatus = gateway.getRealtimeGatewayStatus
  const diagnostics = createConnectionDiagnostics({
    clock,
    endpoints: server.endpoints,
    getStatus,
    // The DNS module is loaded only when a diagnosis first looks up a host.
    lookup: async (host) => (await import('node:dns/promises')).lookup(host),
    http: school.anyHttp,
    openSocket,
  })
  const schoolRefresh = createSchoolRefresh(school)
  // Repair reconnects through the manual reconnect, so its progress is published to the windows in
  // the same way as a reconnect asked for by hand.
  const repair = createConnectionRepair({
    clock,
    getStatus,
    isCurrent: authSession.isCurrent,
    reconnect: manualReconnect.request,
    reset: createRepairReset({
      ...school,
      ...schoolRefresh,
      registration,
      stopGateway: gateway.stopRealtimeGatewayConnection,
      // Clears what the heartbeat, the manual reconnect and the diagnostics still hold from before
      // the repair, so that old results do not shape what follows.
      forgetWaits() {
        heartbeat.resetDesktopHeartbeat()
        manualReconnect.reset()
        diagnostics.invalidate()
      },
    }),
  })
  gatewayChannels({ ...core, gateway, manualReconnect, diagnostics, repair })

  const watch = createGatewayWatch({ clock, gateway, powerMonitor, powerSaveBlocker, sendDeviceHeartbeat })
  return {
    ...schoolRefresh,
    describeDevice() {
      // Falls back to an empty record, so the device can be described before anybody has logged
      // in.
      const { authData, deviceUid } = deviceIdentity.prepareStableDesktopDeviceIdentity(readAuthData() ?? {})
      return { deviceId: text(authData.deviceId), deviceUid, ...systemInfo.getDesktopClientSystemInfo() }
    },
    forgetDevice: deviceIdentity.forgetDevice,
    /** Makes the login that of a new device, from the next connection on. What is under way for the old device is dropped. */
    renewDevice() {
      gateway.stopRealtimeGatewayConnection()
      // Invalidating gives a new scope, and the patch below has to use it: work that still holds
      // the old scope no longer counts as current.
      const scope = authSession.invalidate()
      heartbeat.resetDesktopHeartbeat()
      // Clears the three device fields and leaves the rest of the login alone, so the class need
      // not log in again.
      authSession.patch(scope, { deviceUid: undefined, deviceId: undefined, deviceToken: undefined })
      deviceIdentity.forgetDevice()
    },
    // Starts the gateway without ending any rests, unlike connectSooner, which goes through
    // connectAnew when it connects.
    reconnect: () => void gateway.startRealtimeGatewayConnection(),
    connectSooner,
    sendRealtimeGatewayPayload: gateway.sendRealtimeGatewayPayload,
    sendDesktopDeviceHeartbeat: heartbeat.sendDesktopDeviceHeartbeat,
    reportWithHeartbeat: heartbeat.reportWithHeartbeat,
    onGateway: gateway.on,
    onFrame: frames.handle,
    /** Call once the platform is ready. */
    start: watch.start,
    /** May be called more than once. */
    stop() {
      // The watch and the manual reconnect are ended as well, since each of them can act on the
      // gateway by itself.
      gateway.stopRealtimeGatewayConnection()
      watch.stop()
      manualReconnect.dispose()
    },
  }
}
