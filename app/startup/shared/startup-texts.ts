import { chinaDateTime } from '../../desktop/shared/china-time'
import { hasFailed, type StatusText, wantsAttention } from '../../settings/shared/status-text'
import type { SavedLoginState, StartupCheckStatus, StartupState, TaskState } from './channels'

const STARTUP: Record<StartupState, StatusText> = {
  enabled: '已启用，启动路径有效',
  disabled: wantsAttention('已被 Windows 禁用'),
  'needs-repair': hasFailed('启动配置异常，请检查或修复'),
  unsupported: '开发预览中不修改系统启动项',
}

const FORCED: Record<TaskState | 'user-startup', StatusText> = {
  enabled: '登录任务正常',
  'user-startup': '当前用户的双启动入口正常',
  invalid: hasFailed('登录任务已失效或被禁用'),
  missing: wantsAttention('尚未创建登录任务'),
  unavailable: wantsAttention('无法核实登录任务，请检查任务计划程序权限'),
  conflict: hasFailed('启动任务名称冲突'),
  unsupported: '仅 Windows 安装版可设置',
}

const LOGIN: Record<SavedLoginState, StatusText> = {
  ready: '已保存，资料完整可读取',
  missing: wantsAttention('未保存，需要先登录'),
  corrupt: hasFailed('登录文件损坏，需要重新登录'),
  incomplete: hasFailed('登录资料不完整，需要重新登录'),
  unreadable: hasFailed('无法读取，请检查本机目录权限'),
}

const AUTOMATIC_LOGIN: Record<StartupCheckStatus['automaticLogin'], StatusText> = {
  off: '已关闭',
  ready: '本地条件正常，联网后确认身份',
  'needs-login': wantsAttention('需要先登录或重新登录'),
}

/** What a check found, line by line. */
export const startupLines = ({ preferences, startup, login, automaticLogin, minimized }: StartupCheckStatus) => ({
  开机自启动: STARTUP[startup.state],
  强制启动保障: preferences.forceStartup ? FORCED[startup.forced] : '强制模式未开启',
  保存登录信息: LOGIN[login.state],
  自动登录: AUTOMATIC_LOGIN[automaticLogin],
  自动最小化: minimized ? '已开启，登录后留在托盘' : '按原有显示设置运行',
})

export const checkedAtLine = ({ checkedAt }: StartupCheckStatus) =>
  `本次检查：${chinaDateTime(Date.parse(checkedAt))} · 未向服务器发送检查数据`

/** How a change went, and what it did not bring about. */
export function changeText(done: string, { startup, automaticLogin }: StartupCheckStatus): { message: string; warning: boolean } {
  const warning = startup.state === 'needs-repair' || startup.state === 'disabled'
  const wrong = warning ? '本机检查仍有异常，请查看检查结果。' : ''
  const missing = automaticLogin === 'needs-login' ? '尚无可用登录资料，请先由老师登录一次。' : ''
  return { message: done + wrong + missing, warning }
}
