import { lookup } from 'node:dns/promises'
import { readFileSync } from 'node:fs'
import os from 'node:os'
import { join } from 'node:path'
import { app, dialog, powerMonitor, powerSaveBlocker, screen } from 'electron'
import { pause } from '../../desktop/main/clock'
import type { Core } from '../../desktop/main/core'
import type { MainWindowControl } from '../../desktop/main/main-window'
import type { ClientStart } from '../../desktop/main/process'
import { normalWindowBounds } from '../../desktop/main/window-bounds'
import { text } from '../../desktop/shared/read'
import { createAuthSession } from './auth-session'
import type { Connection } from './connection'
import { createConnectionDiagnostics } from './connection-diagnostics'
import { createConnectionRepair, createRepairReset } from './connection-repair'
import { type CurrentLogin, createCurrentLogin } from './current-login'
import { createDeviceIdentity } from './device-identity'
import { getDeviceInfo } from './device-info'
import { createDeviceRegistration } from './device-registration'
import { createDuplicateLogin } from './duplicate-login'
import { createFrameDispatcher } from './frame-dispatcher'
import { createGateway, type Gateway } from './gateway'
import { gatewayChannels } from './gateway-channels'
import { createSocketOpener } from './gateway-socket'
import { createGatewayWatch } from './gateway-watch'
import { createHeartbeat } from './heartbeat'
import { createHttp, type Http, prepareHttp } from './http'
import { createStreams, type OpenStream } from './http-stream'
import { createIpLocation } from './ip-location'
import { createLoginFlows } from './login-flows'
import { createLoginWindow, loginChannels } from './login-window'
import { createLogout, logoutChannels } from './logout'
import { createManualReconnect } from './manual-reconnect'
import { ownClassChannels } from './own-class'
import { createSavedLogin } from './saved-login'
import { createSchoolRefresh } from './school-refresh'
import { createRegister, createSchoolRequest, createSchoolStream } from './school-request'
import { createSchoolServer } from './server-config'
import { readServiceEndpoints, type ServiceEndpoint } from './service-endpoints'
import { createRouteManager } from './service-routes'
import { createServiceTransport, type ReachSchool } from './service-transport'
import { createStorageKey } from './storage-key'
import { createSystemInfo } from './system-info'
import { createTrustingAgent, systemRoots } from './trusted-roots'

const PROBE_TIMEOUT_MS = 3000

/** The school's service: the class's login, its PC as a device, and the live connection. */
export function createConnection(core: Core, { start, mainWindow }: { start: ClientStart; mainWindow: MainWindowControl }) {
  const { clock, settings, channels, senders, announcer, protectedText, platform, version } = core
  const { environment, identity, switches } = start
  const random = Math.random

  const secureAgent = createTrustingAgent(systemRoots(core))
  const anyHttp = createHttp({ secureAgent })
  const openSocket = createSocketOpener({ secureAgent })
  const endpoints = readServiceEndpoints(identity.serviceEndpoints)
  const server = createSchoolServer({
    environment,
    identity,
    endpoints,
    version,
    platform,
    arch: process.arch,
  })
  const probe = ({ apiOrigin }: ServiceEndpoint, path: string) =>
    anyHttp({ url: apiOrigin + path, timeoutMs: PROBE_TIMEOUT_MS, noRedirects: true })
  const isRealtimeHealthy = () => gateway.isRealtimeHealthy()
  const routes = createRouteManager({
    endpoints: endpoints.endpoints,
    probe,
    now: clock.now,
    canSwitch: () => !isRealtimeHealthy(),
    onChange({ current }) {
      console.info('[service-route]', current.id, current.profile)
      server.moveTo(current)
      // Whoever waits for the choice goes first.
      setImmediate(gateway.followRoute)
    },
  })
  const reach: ReachSchool = server.failoverEnabled
    ? createServiceTransport({ routes, isRealtimeHealthy, wait: (ms) => pause(clock, ms) })
    : ({ url, timeoutMs }, send) => send(url, timeoutMs)
  const http: Http = (request) => reach(request, (url, timeoutMs) => anyHttp({ ...request, url, timeoutMs }))
  const anyStream = createStreams({ secureAgent })
  const openStream: OpenStream = (request) => reach(request, (url) => anyStream({ ...request, url }))

  const { readAuthData, writeAuthData, deleteAuthData } = createSavedLogin({ ...core, file: join(core.userData, 'auth.json') })
  const authSession = createAuthSession({ read: readAuthData, write: writeAuthData, origin: server.getDesktopAuthOrigin, clock })
  const school = { clock, random, http, server, settings, protectedText, authSession, readAuthData, platform }

  const readText = (path: string) => readFileSync(path, 'utf8')
  const systemInfo = createSystemInfo({ platform, os, version, settings, environment, readText })
  const deviceIdentity = createDeviceIdentity({ ...school, version })
  const registration = createDeviceRegistration({ ...school, deviceIdentity, systemInfo })

  // These know of each other: what a frame or a heartbeat says can end the login, which ends the connection.
  const classId = () => login.classId()
  const onAlreadyOnline = (message: string) => duplicateLogin.handleDesktopClassAlreadyOnline(message)
  const reports = new Map<string, () => unknown>()
  const heartbeat = createHeartbeat({
    ...school,
    reports: () => Object.fromEntries([...reports].map(([name, report]) => [name, report()])),
    classId,
    deviceIdentity,
    registration,
    systemInfo,
    onAlreadyOnline,
  })
  const sendDeviceHeartbeat = () => void heartbeat.sendDesktopDeviceHeartbeat()
  const frames = createFrameDispatcher({ readAuthData, server, noteInbound: () => gateway.noteInbound() })
  const gateway: Gateway = createGateway({
    ...school,
    routes: { ...routes, enabled: server.failoverEnabled },
    classId,
    registration,
    openSocket,
    sendDeviceHeartbeat,
    onClassAlreadyOnline: onAlreadyOnline,
    handleGatewayPayload: frames.handleGatewayPayload,
    clientVersion: version,
    osArch: process.arch,
  })
  const login: CurrentLogin = createCurrentLogin({
    ...school,
    announcer,
    senders,
    mainWindow,
    takeLoginChoices: () => loginWindow.takeLoginChoices(),
    closeLoginWindow: () => loginWindow.closeLoginWindow(),
    startGateway: gateway.startRealtimeGatewayConnection,
    stopGateway: gateway.stopRealtimeGatewayConnection,
  })

  const loginWindow = createLoginWindow({
    ...core,
    bounds: () => normalWindowBounds(screen.getPrimaryDisplay().workArea, 'login'),
    hidden: switches.packageCheck,
    quit: () => app.quit(),
    hasMainWindow: () => mainWindow.current() !== null,
    onLoaded: prepareHttp,
  })
  const flows = createLoginFlows({ ...school, ...login, isActiveLoginSender: loginWindow.isActiveLoginSender })
  const logout = createLogout({ ...mainWindow, ...loginWindow, ...login, deleteAuthData })
  const duplicateLogin = createDuplicateLogin({
    clock,
    authSession,
    leaveGateway() {
      gateway.publishRealtimeGatewayStatus('duplicate-login')
      gateway.stopRealtimeGatewayConnection()
    },
    showMessageBox: (options) => dialog.showMessageBox(options),
    performLogoutAccount: logout.performLogoutAccount,
  })
  const watch = createGatewayWatch({
    clock,
    gateway,
    powerMonitor,
    powerSaveBlocker,
    sendDeviceHeartbeat,
  })

  const manualReconnect = createManualReconnect({
    clock,
    start() {
      routes.endRests()
      return gateway.restart()
    },
    publish: (state) => announcer.notifyRendererWindows('desktop-manual-reconnect-status', state),
  })
  const getStatus = gateway.getRealtimeGatewayStatus
  const schoolRefresh = createSchoolRefresh(school)
  const diagnostics = createConnectionDiagnostics({ clock, endpoints: server.endpoints, getStatus, lookup, http: anyHttp, openSocket })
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
      forgetWaits() {
        heartbeat.resetDesktopHeartbeat()
        manualReconnect.reset()
        diagnostics.invalidate()
      },
    }),
  })

  login.on('left', heartbeat.resetDesktopHeartbeat)

  gateway.on('status', manualReconnect.observe)
  gateway.on('status', (status) => announcer.notifyRendererWindows('realtime-gateway-status', status))

  frames.handle('identity:accepted', gateway.noteIdentityAccepted)
  frames.handle('pong', gateway.notePong)
  frames.handle('class.already.online', ({ message }) => onAlreadyOnline(text(message)))
  frames.handle('desktop.update.queued', ({ version, maxConcurrentDownloads, retryAfterSeconds }) =>
    console.info('[update] queued by the server:', { version, maxConcurrentDownloads, retryAfterSeconds }),
  )

  loginChannels({ channels, loginWindow, flows, settings, protectedText })
  logoutChannels({ ...core, logout })
  gatewayChannels({ ...core, gateway, manualReconnect, diagnostics, repair })
  ownClassChannels({ ...core, login, readAuthData })
  const getIpLocationInfo = createIpLocation({ clock, http, outside: identity.outside })
  channels.answer('get-ip-location', senders.anyPage, getIpLocationInfo)
  channels.answer('get-device-info', senders.anyPage, () => {
    try {
      return { success: true, data: getDeviceInfo({ os, platform }) }
    } catch (error) {
      return { success: false, error: (error as Error).message || '未知错误' }
    }
  })
  channels.answer('get-server-url', senders.anyPage, server.getServerOrigin)

  const request = createSchoolRequest(school)
  const connection: Connection = {
    request,
    requestStream: createSchoolStream({ ...school, openStream }),
    register: createRegister({ request, readAuthData }),
    http,
    openStream,
    currentAddress: (url) => (server.failoverEnabled ? routes.rewrite(url) : url),
    secureAgent,
    server,
    authSession,
    readAuthData,
    describeDevice() {
      const { authData, deviceUid } = deviceIdentity.prepareStableDesktopDeviceIdentity(readAuthData() ?? {})
      return { deviceId: text(authData.deviceId), deviceUid, ...systemInfo.getDesktopClientSystemInfo() }
    },
    persistAuthPatch: async (patch, scope = authSession.capture()) => authSession.patch(scope, patch),
    classId,
    storageKey: createStorageKey(server),
    sendRealtimeGatewayPayload: gateway.sendRealtimeGatewayPayload,
    getIpLocationInfo,
    sendDesktopDeviceHeartbeat: heartbeat.sendDesktopDeviceHeartbeat,
    reportWithHeartbeat: (name, report) => void reports.set(name, report),
    onLogin: login.on,
    onGateway: gateway.on,
    onFrame: frames.handle,
  }
  function stop() {
    gateway.stopRealtimeGatewayConnection()
    watch.stop()
    manualReconnect.dispose()
  }
  core.quit.stopAtQuit(stop)
  return {
    ...connection,
    login,
    createLoginWindow: loginWindow.createLoginWindow,
    showLoginWindow: loginWindow.showLoginWindow,
    verifyToken: flows.verifyToken,
    ...schoolRefresh,
    /** Once the platform is ready. */
    start: watch.start,
    /** Harmless when repeated. */
    stop,
  }
}
