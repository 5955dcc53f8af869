import type { Core } from '../../desktop/main/core'
import { createFeatureWindow } from '../../desktop/main/feature-window'
import type { MainWindowControl } from '../../desktop/main/main-window'
import { fromWindow } from '../../desktop/main/senders'
import type { ExitRequestType } from '../../desktop/main/supervision'
import { CODE_LENGTH } from '../../desktop/shared/code-length'
import { failure } from '../../desktop/shared/outcome'
import type { ExitCodeRequest, ExitFlowState } from '../shared/channels'
import type { ExitApprovalRequest, ExitPrompt } from './exit-flow'
import { normalizeAppLockCode } from './unlock-code'

type Needs = Pick<Core, 'channels' | 'openPage' | 'placement'> & { mainWindow: Pick<MainWindowControl, 'current'> }

/** The options of a window that is a card above whatever is shown. */
export const CARD = { frame: false, transparent: true, minimizable: false, maximizable: false, alwaysOnTop: true, autoHideMenuBar: true }

/** The main window as a parent, if it can be seen. Most of the day it is away, and would take these windows along. */
function visible(mainWindow: Needs['mainWindow']) {
  const window = mainWindow.current()
  return window?.isVisible() ? window : undefined
}

/** Where a class types the code that its teacher has told it, while the teacher may as well answer on the phone. */
export function createExitCodeWindow({ channels, openPage, placement, mainWindow }: Needs) {
  let asked: ExitCodeRequest = { title: '', requestId: '', expiresAt: '' }
  let expected = ''
  let decide = (_outcome: 'code' | 'cancel') => {}

  const codeWindow = createFeatureWindow(() => {
    const parent = visible(mainWindow)
    const options = { ...CARD, width: 760, height: 560, title: asked.title, ...(parent && { parent, modal: true }) }
    const window = openPage({ page: 'exit-code', options: placement.fitBusinessWindowOptions(options) })
    placement.keepOnScreen(window)
    return window
  })

  const ownPage = fromWindow(codeWindow.current)
  channels.answer('get-exit-approval-request', ownPage, () => asked)
  channels.answer('submit-exit-approval-code', ownPage, (typed) => {
    const code = normalizeAppLockCode(typed)
    if (!code) return failure(`请输入教师提供的 ${CODE_LENGTH} 位退出码。`)
    if (code !== expected) return failure('退出码不正确，请重新输入。')
    decide('code')
    return { success: true }
  })
  channels.hear('cancel-exit-approval', ownPage, () => decide('cancel'))

  /** Undefined when the school has given no code: then only the teacher's answer counts. */
  return (type: ExitRequestType, { id, exitCode, expiresAt }: ExitApprovalRequest): ExitPrompt | undefined => {
    if (!exitCode) return undefined
    expected = exitCode
    asked = { title: type === 'quit_app' ? '退出程序审批' : '退出账号审批', requestId: id, expiresAt }
    const outcome = new Promise<'code' | 'cancel'>((resolve) => {
      decide = (decision) => {
        resolve(decision)
        codeWindow.close()
      }
    })
    codeWindow.open().window.once('closed', () => decide('cancel'))
    return { outcome, close: codeWindow.close }
  }
}

/** Says how far a way out has come, unless something else in front says so. */
export function createExitProgressWindow({ openPage, placement, mainWindow }: Needs) {
  const progressWindow = createFeatureWindow(() => {
    const parent = visible(mainWindow)
    const options = { ...CARD, width: 560, height: 250, show: false, title: '正在处理退出', ...(parent && { parent }) }
    return openPage({
      page: 'exit-progress',
      options: placement.fitBusinessWindowOptions(options),
      // Most ways out are over before the page has loaded, so that no window flashes up.
      onLoaded: (window) => window.show(),
    })
  })
  return {
    current: progressWindow.current,
    render({ busy, phase }: ExitFlowState): void {
      if (!busy || phase === 'waiting') progressWindow.close()
      else if (!progressWindow.current()) progressWindow.open()
    },
  }
}
