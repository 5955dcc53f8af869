import type { Requests } from '../../../desktop/shared/channels'
import { refuse } from '../../../desktop/shared/outcome'
import { ask } from '../../../page-kit/channels'
import type { HardwareAction, HardwareActions, QuizAction, QuizActions } from '../../shared/channels'
import { FAILED } from '../failure'

const NOT_THERE = '主程序尚未加载无线作答服务，请完整退出客户端后重新启动；仅刷新页面不会生效。'

type DataOf<Reply> = Reply extends { success: true; data: infer Data } ? Data : never
type QuizRequests = {
  [Name in keyof Requests as Name extends `wireless-quiz-${infer Short}` ? Short : never]: Requests[Name]
}

/** Asks the quiz's main part; what it refuses is thrown, in its words. */
export type Call = <Name extends keyof QuizRequests>(
  name: Name,
  ...said: Parameters<QuizRequests[Name]>
) => Promise<DataOf<ReturnType<QuizRequests[Name]>>>

export const call: Call = async (name, ...said) => {
  const reply = await ask(`wireless-quiz-${name}` as keyof Requests, ...(said as never)).catch((error) => {
    // Pages may be newer than the program that runs them.
    if (/No handler registered/.test(error.message)) refuse(NOT_THERE)
    throw error
  })
  const { success, message, data } = reply as { success: boolean; message?: string; data?: unknown }
  return success ? (data as never) : refuse(message || FAILED)
}

export type Control = <Action extends QuizAction>(
  action: Action,
  ...payload: Parameters<QuizActions[Action]>
) => Promise<ReturnType<QuizActions[Action]>>

export const hardware = <Action extends HardwareAction>(action: Action, payload: Parameters<HardwareActions[Action]>[0]) =>
  call('hardware', { action, ...payload }) as Promise<ReturnType<HardwareActions[Action]>>
