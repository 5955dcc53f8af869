import type { Ground } from '../ground'
import { ok } from '../http'

/** How the school's servers are. */
export function service({ openRoutes }: Ground) {
  openRoutes({
    'GET /health/continuity': () => ok({ enabled: true, active: true, node: '8', epoch: 1, profile: 'full' }),
    'GET /health/ready': () => ok({ status: 'ready', dependencies: { mysql: { ok: true }, redis: { ok: true } } }),
  })
}
