import type { AuthData } from '../../connection/shared/auth'
import type { ExitRequestType } from '../../desktop/main/supervision'
import { firstText } from '../../desktop/shared/read'
import type { DeviceExitApprovalSettings, ExitFlowState } from '../shared/channels'

/** What a class has asked its teacher. */
export interface ExitApprovalRequest {
  id: string
  /** Lets the class leave at once when the teacher tells it this code. Empty when there is none. */
  exitCode: string
  expiresAt: string
}

/** Whether the class has to ask. */
export interface ExitRules extends DeviceExitApprovalSettings {
  /** The school no longer takes the login of this class, so that none of its teachers can be asked. */
  isLoginRefused?: boolean
}

export interface ExitDecision {
  status: string
}

/** Where the class can type the exit code, or give up. */
export interface ExitPrompt {
  outcome: Promise<'code' | 'cancel'>
  close(): void
}

type Notice = 'info' | 'warning' | 'error'

export interface ExitFlowNeeds {
  readAuth: () => AuthData | null
  fetchPolicy: (login: AuthData | null) => Promise<ExitRules>
  createRequest: (type: ExitRequestType) => Promise<ExitApprovalRequest | 'login-refused'>
  /** Undefined when there is nothing to type. */
  createPrompt: (type: ExitRequestType, request: ExitApprovalRequest) => ExitPrompt | undefined
  poll: (requestId: string, signal: AbortSignal) => Promise<ExitDecision>
  markDecision: (requestId: string, decision: 'approved' | 'rejected', note: string) => Promise<void>
  notify: (message: string, type: Notice) => void
  publish: (state: ExitFlowState) => void
}

/** How a way out has ended; nothing was accepted while another one is under way. */
export type ExitOutcome = { accepted: boolean; cancelled?: true; failed?: true }

/** Every way out of the client and of the login: asks the class's teacher first, where the school wants that. */
export function createExitFlow(needs: ExitFlowNeeds) {
  const { notify, markDecision } = needs
  let state: ExitFlowState = { busy: false, phase: 'idle', message: '', requestType: '' }

  function enter(change: Partial<ExitFlowState>): void {
    state = { ...state, ...change }
    try {
      needs.publish({ ...state })
    } catch (error) {
      console.error('[exit]', error)
    }
  }

  /** A class whose login is refused can log out, and quit after that: otherwise nobody could ever use the PC again. */
  function mayLeaveRefusedLogin(type: ExitRequestType): boolean {
    if (type === 'logout_account') return true
    notify('学校已不再接受本班的登录。请先退出账号，再退出程序。', 'warning')
    return false
  }

  async function isApproved(type: ExitRequestType): Promise<boolean> {
    const login = needs.readAuth()
    // Without a class there is no teacher to ask.
    if (!firstText(login, 'classId') || !firstText(login, 'sessionToken', 'token')) return true
    const policy = await needs.fetchPolicy(login)
    if (!(type === 'quit_app' ? policy.requireForQuit : policy.requireForLogout)) return true
    if (policy.isLoginRefused) return mayLeaveRefusedLogin(type)

    enter({ phase: 'creating', message: '正在提交教师退出审批…' })
    const request = await needs.createRequest(type)
    if (request === 'login-refused') return mayLeaveRefusedLogin(type)
    const prompt = needs.createPrompt(type, request)
    const polling = new AbortController()
    try {
      enter({ phase: 'waiting', message: '正在等待教师批准，请完成退出审批。' })
      if (!prompt) notify('退出审批申请已提交，请等待教师确认。', 'info')
      const decision = needs.poll(request.id, polling.signal)
      const answer = await (prompt ? Promise.race([decision, prompt.outcome]) : decision)
      if (answer === 'cancel') {
        enter({ phase: 'finishing', message: '正在取消本次退出申请…' })
        await markDecision(request.id, 'rejected', '客户端取消退出')
        notify('已取消本次退出申请。', 'info')
        return false
      }
      if (answer === 'code') {
        enter({ phase: 'finishing', message: '退出码已通过，正在确认退出…' })
        await markDecision(request.id, 'approved', '通过退出码验证')
        return true
      }
      if (answer.status === 'approved') return true
      notify(answer.status === 'rejected' ? '教师已拒绝本次退出申请。' : '等待教师确认超时。', 'warning')
      return false
    } finally {
      polling.abort()
      prompt?.close()
    }
  }

  return {
    state: () => ({ ...state }),
    async request(type: ExitRequestType, action: () => void | Promise<void>): Promise<ExitOutcome> {
      if (state.busy) return { accepted: false }
      enter({ busy: true, phase: 'checking', message: '正在检查教师退出审批设置，请稍候…', requestType: type })
      try {
        if (!(await isApproved(type))) return { accepted: true, cancelled: true }
        enter({ phase: 'executing', message: type === 'quit_app' ? '正在退出程序…' : '正在退出账号…' })
        await action()
        return { accepted: true }
      } catch (error) {
        console.error('[exit]', error)
        notify((error as Error).message || '退出操作失败，请重试。', 'error')
        return { accepted: true, failed: true }
      } finally {
        enter({ busy: false, phase: 'idle', message: '' })
      }
    },
  }
}
