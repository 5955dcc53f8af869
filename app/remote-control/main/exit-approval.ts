import { hostname } from 'node:os'
import { dialog } from 'electron'
import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import type { MainWindowControl } from '../../desktop/main/main-window'
import { BUTTON_OK } from '../../desktop/main/runtime-identity'
import { failure } from '../../desktop/shared/outcome'
import { createExitFlow } from './exit-flow'
import { createExitRequests } from './exit-requests'
import { createExitCodeWindow, createExitProgressWindow } from './exit-windows'

/** How long a notice waits after a way out has ended: the main window is still coming to the front, or going away. */
const NOTICE_DELAY_MS = 200

/** Whoever wants to quit or log out asks the class's teacher first, where the school wants that. */
export function createExitApproval(core: Core, { connection, mainWindow }: { connection: Connection; mainWindow: MainWindowControl }) {
  const { clock, channels, senders, announcer, supervision } = core
  const requests = createExitRequests({ ...core, connection, hostname: hostname() })
  const progress = createExitProgressWindow({ ...core, mainWindow })

  function showDeviceExitApprovalMessage(message: string, type: 'info' | 'warning' | 'error' = 'info'): void {
    clock.after(NOTICE_DELAY_MS, () => {
      const box = { type, title: '退出审批', message, buttons: [BUTTON_OK] }
      const window = mainWindow.current()
      const shown = window?.isVisible() ? dialog.showMessageBox(window, box) : dialog.showMessageBox(box)
      shown.catch((error) => console.warn('[exit] not told:', message, error))
    })
  }

  const flow = createExitFlow({
    readAuth: connection.readAuthData,
    fetchPolicy: requests.fetchDeviceExitApprovalSettings,
    createRequest: requests.createDeviceExitApprovalRequest,
    createPrompt: createExitCodeWindow({ ...core, mainWindow }),
    poll: requests.pollDeviceExitApprovalResult,
    markDecision: requests.markExitApprovalDecision,
    notify: showDeviceExitApprovalMessage,
    publish(state) {
      progress.render(state)
      announcer.pushToWindow(progress.current(), 'desktop-exit-state', state)
      announcer.notifyRendererWindows('desktop-exit-state', state)
    },
  })

  supervision.takeOver({
    requestTeacherApprovalBeforeExit: async (type, action) => void (await flow.request(type, action)),
  })
  channels.answer('get-desktop-exit-state', senders.anyPage, flow.state)
  channels.answer('get-device-exit-approval-settings', senders.page('settings'), () => requests.fetchDeviceExitApprovalSettings())
  channels.answer('save-device-exit-approval-settings', senders.page('settings'), (edited) => {
    try {
      return { success: true, data: requests.saveDeviceExitApprovalSettings(edited) }
    } catch (error) {
      return failure((error as Error).message || '保存失败')
    }
  })
}
