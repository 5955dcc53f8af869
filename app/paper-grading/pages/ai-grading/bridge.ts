import { Refusal } from '../../../desktop/shared/outcome'
import type { GradingAnswer, GradingInput, GradingRequest, GradingRequests, PaperGradingBridge } from '../../shared/channels'

declare const paperGrading: PaperGradingBridge

/** All that this page can ask of the main process. */
export const bridge = paperGrading

let scopeKey = ''

/** The login for which the page asks. Answers for an earlier login are dropped. */
export const currentScope = () => scopeKey
export function enterScope(key: string): void {
  scopeKey = key
}

/** Says that the login for which the page has asked is over. */
export class LoginOver extends Refusal {}

/** Asks the main process, and refuses in its words where it has failed. */
export async function call<Name extends GradingRequest>(
  name: Name,
  input: GradingInput<Name> = {} as GradingInput<Name>,
): Promise<ReturnType<GradingRequests[Name]>> {
  const ask = bridge.requests[name] as (said: object) => Promise<GradingAnswer<Name>>
  const answer = await ask({ ...(input as object), ...(scopeKey && name !== 'scope' && { scopeKey }) })
  if (answer.success) return answer.data
  const Kind = answer.isLoginOver ? LoginOver : Refusal
  throw new Kind(answer.message || '操作失败')
}
