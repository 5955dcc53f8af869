import type { Connection } from '../../connection/main/connection'
import type { SchoolAnswer } from '../../connection/shared/school-answer'
import { firstText } from '../../desktop/shared/read'

/** How long a model may think. */
const PATIENCE_MS = 90_000

export type RequestDesktopAI = (request: Parameters<Connection['request']>[0]) => Promise<SchoolAnswer>

/** Asks an AI model. All requests go through the school, which has the models and their keys. */
export function createDesktopAI({ request, readAuthData }: Pick<Connection, 'request' | 'readAuthData'>): RequestDesktopAI {
  return async (wanted) => {
    const auth = readAuthData()
    const isLoggedIn = firstText(auth, 'classId') !== '' && firstText(auth, 'sessionToken', 'token') !== ''
    if (!isLoggedIn) return { success: false, message: '请先登录并选择班级', data: undefined, status: 0, cause: 'left' }
    const answer = await request({ timeoutMs: PATIENCE_MS, failed: 'AI服务请求失败', ...wanted })
    return !answer.success && answer.cause === 'left' ? { ...answer, message: '账号或班级已切换，请重试' } : answer
  }
}
