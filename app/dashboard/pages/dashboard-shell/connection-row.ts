import type { RealtimeGatewayStatus } from '../../../connection/shared/gateway'
import { ask } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { connectionLine } from './connection-line'

/** How the class is connected to its school; shown on the home page. */
export function createConnectionRow() {
  let heard = false

  function draw(status: Partial<RealtimeGatewayStatus>) {
    const { text, tone } = connectionLine(status)
    const line = element('connection-status')
    line.textContent = text
    line.className = `pill ${tone}`
  }

  ask('get-realtime-gateway-status').then(
    (status) => heard || draw(status),
    () => heard || draw({}),
  )
  return {
    show(status: Partial<RealtimeGatewayStatus>) {
      heard = true
      draw(status)
    },
  }
}
