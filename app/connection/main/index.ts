import { readFileSync } from 'node:fs'
import os from 'node:os'
import { join } from 'node:path'
import { app, dialog, powerMonitor, powerSaveBlocker, screen } from 'electron'
import type { Core } from '../../desktop/main/core'
import type { MainWindowControl } from '../../desktop/main/main-window'
import type { ClientStart } from '../../desktop/main/process'
import type { RuntimeIdentity } from '../../desktop/main/runtime-identity'
import { normalWindowBounds } from '../../desktop/main/window-bounds'
import { text } from '../../desktop/shared/read'
import type { RequestTeacherApprovalBeforeExit } from '../../remote-control/main/exit-flow'
import { createAuthSession } from './auth-session'
import type { Connection } from './connection'
import { type CurrentLogin, createCurrentLogin } from './current-login'
import { createDeviceIdentity } from './device-identity'
import { createDeviceRegistration } from './device-registration'
import { createDuplicateLogin } from './duplicate-login'
import { createFrameDispatcher } from './frame-dispatcher'
import { createGateway, type Gateway } from './gateway'
import { gatewayChannels } from './gateway-channels'
import { createSocketOpener } from './gateway-socket'
import { createGatewayWatch } from './gateway-watch'
import { createHeartbeat, type HeartbeatNeeds } from './heartbeat'
import { createHttp, prepareHttp } from './http'
import { createLoginFlows } from './login-flows'
import { createLoginWindow, type LoginChoices, loginChannels } from './login-window'
import { createLogout, type LogoutNeeds, logoutChannels } from './logout'
import { createManualReconnect } from './manual-reconnect'
import { ownClassChannels } from './own-class'
import { createSavedLogin } from './saved-login'
import { createSchoolRefresh } from './school-refresh'
import { createSchoolRequest } from './school-request'
import { createSchoolServer } from './server-config'
import { SERVICE_ENDPOINTS } from './service-endpoints'
import { createSingleRoute } from './service-routes'
import { createSystemInfo } from './system-info'
import { createTrustingAgent, systemRoots } from './trusted-roots'

export interface ConnectionNeeds
  extends Pick<HeartbeatNeeds, 'remoteShutdown' | 'remoteClassroom'>,
    Pick<LogoutNeeds, 'closeWelcomeWallpaperWindow' | 'setCourseDisplayEnabled' | 'hideFloatingWindow'> {
  identity: RuntimeIdentity
  environment: NodeJS.ProcessEnv
  switches: ClientStart['switches']
  mainWindow: MainWindowControl
  /** What the class chose on the login page, once it is logged in. */
  applyLoginChoices: (choices: LoginChoices) => void
  requestTeacherApprovalBeforeExit: RequestTeacherApprovalBeforeExit
}

/** The school's service: the class's login, its PC as a device, and the live connection. */
export function createConnection(core: Core, needs: ConnectionNeeds) {
  const { clock, settings, channels, senders, announcer, protectedText, platform, version } = core
  const { environment, mainWindow } = needs
  const random = Math.random

  const secureAgent = createTrustingAgent(systemRoots(core))
  const http = createHttp({ secureAgent })
  const server = createSchoolServer({
    environment,
    identity: needs.identity,
    endpoints: SERVICE_ENDPOINTS,
    version,
    platform,
    arch: process.arch,
  })
  const routes = createSingleRoute(SERVICE_ENDPOINTS.endpoints[0])

  const { readAuthData, writeAuthData, deleteAuthData } = createSavedLogin({ file: join(core.userData, 'auth.json'), protectedText })
  const authSession = createAuthSession({ read: readAuthData, write: writeAuthData, origin: server.getDesktopAuthOrigin, clock })
  const school = { clock, random, http, server, settings, protectedText, authSession, readAuthData, platform }

  const readText = (path: string) => readFileSync(path, 'utf8')
  const systemInfo = createSystemInfo({ platform, os, version, settings, environment, readText })
  const deviceIdentity = createDeviceIdentity({ ...school, version })
  const registration = createDeviceRegistration({ ...school, deviceIdentity, systemInfo })

  // These know of each other: what a frame or a heartbeat says can end the login, which ends the connection.
  const classId = () => login.classId()
  const onAlreadyOnline = (message: string) => duplicateLogin.handleDesktopClassAlreadyOnline(message)
  const heartbeat = createHeartbeat({ ...school, ...needs, classId, deviceIdentity, registration, systemInfo, onAlreadyOnline })
  const sendDeviceHeartbeat = () => void heartbeat.sendDesktopDeviceHeartbeat()
  const frames = createFrameDispatcher({ readAuthData, server, noteInbound: () => gateway.noteInbound() })
  const gateway: Gateway = createGateway({
    ...school,
    routes,
    classId,
    registration,
    openSocket: createSocketOpener({ secureAgent }),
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
    serverConfig: server.serverConfig,
    mainWindow,
    closeLoginWindow: () => loginWindow.closeLoginWindow(),
    startGateway: gateway.startRealtimeGatewayConnection,
    stopGateway: gateway.stopRealtimeGatewayConnection,
  })

  const loginWindow = createLoginWindow({
    ...needs,
    ...core,
    bounds: () => normalWindowBounds(screen.getPrimaryDisplay().workArea, 'login'),
    hidden: needs.switches.packageCheck,
    quit: () => app.quit(),
    hasMainWindow: () => mainWindow.current() !== null,
    onLoaded: prepareHttp,
  })
  const flows = createLoginFlows({ ...school, ...login, isActiveLoginSender: loginWindow.isActiveLoginSender })
  const logout = createLogout({ ...needs, ...mainWindow, ...loginWindow, ...login, deleteAuthData })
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
    start: gateway.restart,
    publish: (state) => announcer.notifyRendererWindows('desktop-manual-reconnect-status', state),
  })

  login.on('left', heartbeat.resetDesktopHeartbeat)
  login.on('entered', () => needs.applyLoginChoices(loginWindow.takeLoginChoices()))

  gateway.on('status', manualReconnect.observe)
  gateway.on('status', (status) => announcer.notifyRendererWindows('realtime-gateway-status', status))

  frames.handle('identity:accepted', gateway.noteIdentityAccepted)
  frames.handle('pong', gateway.notePong)
  frames.handle('class.already.online', ({ message }) => onAlreadyOnline(text(message)))
  frames.handle('desktop.update.queued', ({ version, maxConcurrentDownloads, retryAfterSeconds }) =>
    console.info('[update] queued by the server:', { version, maxConcurrentDownloads, retryAfterSeconds }),
  )

  loginChannels({ channels, loginWindow, flows, settings, protectedText })
  logoutChannels({ ...core, ...needs, logout })
  gatewayChannels({ ...core, gateway, manualReconnect })
  ownClassChannels({ ...core, login, readAuthData })
  channels.answer('get-server-url', senders.anyPage, server.getServerOrigin)
  channels.hear('request-auth-data', senders.anyPage, (_, { contents }) => {
    const auth = login.authDataPayload()
    // The window's own page hears it, whichever of its frames asked, and tells the others.
    if (auth && !contents.isDestroyed()) contents.send('auth-data', auth)
  })

  const connection: Connection = {
    request: createSchoolRequest(school),
    http,
    secureAgent,
    server,
    authSession,
    readAuthData,
    persistAuthPatch: async (patch, scope = authSession.capture()) => authSession.patch(scope, patch),
    classId,
    authDataPayload: login.authDataPayload,
    sendRealtimeGatewayPayload: gateway.sendRealtimeGatewayPayload,
    sendDesktopDeviceHeartbeat: heartbeat.sendDesktopDeviceHeartbeat,
    onLogin: login.on,
    onGateway: gateway.on,
    onFrame: frames.handle,
  }
  return {
    ...connection,
    login,
    createLoginWindow: loginWindow.createLoginWindow,
    showLoginWindow: loginWindow.showLoginWindow,
    verifyToken: flows.verifyToken,
    ...createSchoolRefresh(school),
    /** Once the platform is ready. */
    start: watch.start,
    /** At quitting; harmless when repeated. */
    stop() {
      gateway.stopRealtimeGatewayConnection()
      watch.stop()
      manualReconnect.dispose()
    },
  }
}
