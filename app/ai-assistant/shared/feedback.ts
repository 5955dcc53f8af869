import { fields, firstText, isFields, text } from '../../desktop/shared/read'

/** What stands in an answer's place when there is none. */
export interface AssistantFeedback {
  type: 'error' | 'warning'
  title: string
  message: string
  detail?: string
  hint?: string
}

const FAILED = 'AI 调用失败'

/** A gateway may answer with a whole web page. */
const LONGEST_REASON = 500

const HINTS: Readonly<Record<number, string>> = {
  401: '当前登录状态可能已失效，请重新登录桌面客户端。',
  403: '当前账号可能没有系统 AI 权限，或积分/会员/配额不足。',
  404: '当前请求的 AI 接口不存在，请检查服务器配置或模型路由。',
}

/** How the school refused a question; `said` is all that came with that. */
export function readErrorResponse(status: number, statusText: string, said: unknown): AssistantFeedback {
  const { message, error, detail } = fields(said)
  const words = isFields(said) ? text(message) || text(error) || firstText(error, 'message') : text(said)
  return {
    type: 'error',
    title: FAILED,
    message: (words.length > LONGEST_REASON ? `${words.slice(0, LONGEST_REASON)}...` : words) || `HTTP ${status} ${statusText}`.trim(),
    detail: text(detail),
    hint:
      HINTS[status] ??
      (status >= 500
        ? '这是服务器侧报错，可根据下方原因或服务端终端日志继续排查。'
        : '请检查当前模型、个人 API Key、系统 AI 权限和网络连接。'),
  }
}

const CAUSES: [RegExp, string][] = [
  [/API Key/, '请到管理后台确认该模型对应的 API Key 是否已配置、是否有效、是否已启用。'],
  [/未找到模型|有效配置/, '当前模型没有可用配置，请确认教师个人模型或系统模型中是否已正确配置该模型。'],
  [/积分|会员|配额/, '当前问题属于权限或额度限制，请前往会员中心或联系管理员处理。'],
  [/超时|网络/, '请检查本机网络、服务端网络以及目标 AI 厂商接口状态。'],
]

/** What the school said while it was answering. */
export function buildStreamErrorFeedback(error: string): AssistantFeedback {
  const hint = CAUSES.find(([cause]) => cause.test(error))?.[1] ?? '请检查模型配置、API Key、系统 AI 权限和服务器状态。'
  return { type: 'error', title: FAILED, message: error || '服务器未返回具体错误信息', hint }
}

/** No answer came, or only half of it. */
export const connectionFeedback = (message: string): AssistantFeedback => ({
  type: 'error',
  title: FAILED,
  message: message || '未知错误',
  hint: '请检查桌面客户端网络、服务器状态和当前模型配置。',
})

export const emptyFeedback = (status: string): AssistantFeedback => ({
  type: 'warning',
  title: 'AI 未返回内容',
  message: status || '服务器已完成请求，但没有返回可显示的回答。',
  hint: '请检查当前模型是否可用，或更换模型后重试。',
})
