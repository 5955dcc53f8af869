import {
  MANUAL_RECONNECT_COOLDOWN_MS,
  type ManualReconnectState,
  manualReconnectWaitMs,
  type RealtimeGatewayStatus,
} from '../../../connection/shared/gateway'
import { ask, follow } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { connectionLine } from './connection-line'

/** How the class is connected to its school, and a way to try again at once; shown on the home page. */
export function startConnectionRow(): void {
  const button = element('reconnect') as HTMLButtonElement
  const message = element('reconnect-message')
  let waiting = 0

  function drawStatus(status: Partial<RealtimeGatewayStatus>) {
    const { text, tone } = connectionLine(status)
    const line = element('connection-status')
    line.textContent = text
    line.className = `pill ${tone}`
  }

  function drawReconnect(state: ManualReconnectState) {
    const wait = state.busy ? 0 : manualReconnectWaitMs(state.retryAt, Date.now())
    button.disabled = state.busy || wait > 0
    button.textContent = state.busy ? '连接中…' : '重新连接'
    message.textContent = state.message
    message.dataset.phase = state.phase
    clearTimeout(waiting)
    if (wait) waiting = window.setTimeout(drawReconnect, wait + 50, state)
  }

  button.onclick = () => {
    ask('desktop-manual-reconnect').then(drawReconnect, () =>
      drawReconnect({
        busy: false,
        phase: 'failed',
        message: '连接操作失败，请稍后重试。',
        retryAt: Date.now() + MANUAL_RECONNECT_COOLDOWN_MS,
      }),
    )
  }

  follow(ask('get-realtime-gateway-status'), 'realtime-gateway-status', drawStatus)
  follow(ask('get-desktop-manual-reconnect-status'), 'desktop-manual-reconnect-status', drawReconnect)
}
