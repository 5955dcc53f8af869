import os from 'node:os'
import { dialog } from 'electron'
import type { Core } from '../../desktop/main/core'
import type { MainWindowControl } from '../../desktop/main/main-window'
import type { ClientStart } from '../../desktop/main/process'
import type { AuthData } from '../shared/auth'
import { tellClockAhead } from './clock-ahead'
import type { Connection } from './connection'
import { getDeviceInfo } from './device-info'
import { createIpLocation } from './ip-location'
import { createLiveConnection } from './live-connection'
import { createLogin } from './login'
import { createMachine, readMachineMark } from './machine'
import { createSchoolAccess } from './school-access'

/** The school's service: the class's login, its PC as a device, and the live connection. Each part joins the ones above it. */
export function createConnection(core: Core, { start, mainWindow }: { start: ClientStart; mainWindow: MainWindowControl }) {
  const { clock, channels, senders, platform } = core
  const school = createSchoolAccess(core, start)
  const machine = createMachine({ ...school, readMark: () => readMachineMark(core) })
  const login = createLogin(core, { start, school, machine, mainWindow })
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

  function endLogin(why: { message: string; detail: string }): void {
    login.performLogoutAccount()
    const options = { type: 'info' as const, title: '请重新登录', ...why, buttons: ['知道了'] }
    dialog.showMessageBox(options).catch((error) => console.warn('[login] nobody was told why the class logs in anew:', error))
  }
  /** Ends the login that came along with the disk of another PC. */
  function endCopiedLogin(logOut: () => void) {
    login.passPhrase.forget()
    logOut()
    // Whatever ends with the login may have named the device once more.
    live.forgetDevice()
  }
  const follow = (auth: AuthData) => {
    school.noteClass(auth)
    machine.follow(auth.classId)
  }
  login.on('entered', follow)
  login.on('restored', follow)
  // The check takes PowerShell seconds, and the class's screen does not wait for it.
  void core.firstPages
    .then(() =>
      machine.check({
        ...live,
        classId: login.classId,
        leave: () =>
          endCopiedLogin(() => {
            if (!school.readAuthData()) return
            endLogin({ message: '这台电脑是从另一台电脑复制来的', detail: '请在这里登录本班的账号，原来那台电脑不受影响。' })
          }),
        renewDevice() {
          if (login.passPhrase.read() !== school.readAuthData()?.token) login.passPhrase.forget()
          live.renewDevice()
        },
      }),
    )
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
    renewOnCopy: machine.renewOnCopy,
    endLogin,
  }
  core.quit.stopAtQuit(live.stop)
  return {
    ...connection,
    ...live,
    login,
    /** Settles once the saved login can be used. One that came along with a copied disk is gone by then, if somebody says so. */
    async prepareLogin(): Promise<void> {
      await school.whenReadable()
      if (!start.switches.isCopy) return
      try {
        machine.takeForCopy(() => endCopiedLogin(school.deleteAuthData))
      } catch (error) {
        console.error('[device] this PC stays the one that it was copied from:', error)
      }
    },
  }
}
