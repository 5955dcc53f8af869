import type { Core } from '../../desktop/main/core'
import { isFields } from '../../desktop/shared/read'
import { failureText } from '../shared/envelope'
import type { Gateway } from './gateway'
import type { ManualReconnect } from './manual-reconnect'

/** What any page may know of the live connection, and do with it. */
export function gatewayChannels({
  channels,
  senders,
  isQuiting,
  gateway,
  manualReconnect,
}: Pick<Core, 'channels' | 'senders' | 'isQuiting'> & { gateway: Gateway; manualReconnect: ManualReconnect }): void {
  channels.answer('get-realtime-gateway-status', senders.anyPage, gateway.getRealtimeGatewayStatus)
  channels.answer('get-desktop-manual-reconnect-status', senders.anyPage, manualReconnect.state)
  channels.answer('desktop-manual-reconnect', senders.anyPage, () =>
    isQuiting() ? { accepted: false, busy: false, phase: 'failed', message: '正在退出，请稍候。', retryAt: 0 } : manualReconnect.request(),
  )
  channels.answer('gateway-send', senders.anyPage, (frame) => {
    if (!isFields(frame) || typeof frame.type !== 'string') return { success: false, message: '消息格式不正确' }
    try {
      return gateway.sendRealtimeGatewayPayload(frame)
    } catch (error) {
      return { success: false, message: failureText(error, '消息没有发出，请稍后重试') }
    }
  })
}
