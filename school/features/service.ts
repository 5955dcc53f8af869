/*
 * Answers the health checks with fixed replies and lets the desk switch single hosts on and off.
 */
import type { Ground } from '../ground'
import type { HostId } from '../hosts'
import { ok } from '../http'

declare module '../ground' {
  interface Features {
    service: ReturnType<typeof service>
  }
}

/** How the school's servers are. */
export function service({ openRoutes, hosts, changed }: Ground) {
  openRoutes({
    'GET /health/continuity': () => ok({ enabled: true, active: true, node: '8', epoch: 1, profile: 'full' }),
    'GET /health/ready': () => ok({ status: 'ready', dependencies: { mysql: { ok: true }, redis: { ok: true } } }),
  })
  return {
    onDesk: hosts.states,
    // The desk is told after the host has started or stopped; if that fails, the error reaches the
    // caller and `changed` is not called.
    async switchHost(id: HostId, on: boolean) {
      await (on ? hosts.start(id) : hosts.stop(id))
      changed()
    },
  }
}
