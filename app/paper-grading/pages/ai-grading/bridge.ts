import { type Failure, refuse } from '../../../desktop/shared/outcome'
import type { GradingInput, GradingRequest, GradingRequests, PaperGradingBridge } from '../../shared/channels'

declare const paperGrading: PaperGradingBridge

/** This page's only way out. */
export const bridge = paperGrading

let scopeKey = ''

/** The login for which the page asks. Another one's answers are nothing to it. */
export const currentScope = () => scopeKey
export function enterScope(key: string): void {
  scopeKey = key
}

/** Refuses in the words of the main process. */
export async function call<Name extends GradingRequest>(
  name: Name,
  input: GradingInput<Name> = {} as GradingInput<Name>,
): Promise<ReturnType<GradingRequests[Name]>> {
  const ask = bridge.requests[name] as (said: object) => Promise<{ success: true; data: unknown } | Failure>
  const answer = await ask({ ...(input as object), ...(scopeKey && name !== 'scope' && { scopeKey }) })
  return (answer.success ? answer.data : refuse(answer.message || '操作失败')) as ReturnType<GradingRequests[Name]>
}
