import os from 'node:os'
import { dialog } from 'electron'
import type { Core } from '../../desktop/main/core'
import type { MainWindowControl } from '../../desktop/main/main-window'
import type { ClientStart } from '../../desktop/main/process'
import { tellClockAhead } from './clock-ahead'
import type { Connection } from './connection'
import { getDeviceInfo } from './device-info'
import { createIpLocation } from './ip-location'
import { createLiveConnection } from './live-connection'
import { createLogin } from './login'
import { createMachineCheck, readMachineMark } from './machine'
import { createSchoolAccess } from './school-access'

/** The school's service: the class's login, its PC as a device, and the live connection. Each part joins the ones above it. */
export function createConnection(core: Core, { start, mainWindow }: { start: ClientStart; mainWindow: MainWindowControl }) {
  const { clock, channels, senders, platform } = core
  const school = createSchoolAccess(core, start)
  const login = createLogin(core, { start, school, mainWindow })
  const live = createLiveConnection(core, { start, school, login })

  const getIpLocationInfo = createIpLocation({ ...school, clock, outside: start.identity.outside })
  channels.answer('get-ip-location', senders.anyPage, getIpLocationInfo)
  channels.answer('get-device-info', senders.anyPage, () => {
    try {
      return { success: true, data: getDeviceInfo({ os, platform }) }
    } catch (error) {
      return { success: false, error: (error as Error).message || '未知错误' }
    }
  })
  channels.answer('get-server-url', senders.anyPage, school.server.getServerOrigin)
  core.quit.stopAtQuit(tellClockAhead(core, school.schoolTime))

  const checkMachine = createMachineCheck({
    ...core,
    readMark: () => readMachineMark(core),
    leaveLogin() {
      login.passPhrase.forget()
      if (!school.readAuthData()) return
      login.performLogoutAccount()
      const options = {
        type: 'info' as const,
        title: '请重新登录',
        message: '这台电脑是从另一台电脑复制来的',
        detail: '请在这里登录本班的账号，原来那台电脑不受影响。',
        buttons: ['知道了'],
      }
      dialog.showMessageBox(options).catch((error) => console.warn('[device] nobody was told why the class logs in anew:', error))
    },
    forgetDevice: live.forgetDevice,
  })
  // Takes PowerShell seconds, which the class's screen does not wait for.
  void core.firstPages
    .then(() => checkMachine({ isCopy: start.switches.isCopy }))
    .catch((error) => console.error('[device] not known whether this PC was copied:', error))

  live.onGateway('status', ({ reason }) => {
    if (reason === 'identity-accepted') school.noteAccepted()
  })

  const { authSession } = school
  const connection: Connection = {
    ...school,
    ...live,
    persistAuthPatch: async (patch, scope = authSession.capture()) => authSession.patch(scope, patch),
    classId: login.classId,
    getIpLocationInfo,
    onLogin: login.on,
  }
  core.quit.stopAtQuit(live.stop)
  return { ...connection, ...live, login }
}
