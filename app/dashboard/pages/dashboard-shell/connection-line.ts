import type { RealtimeGatewayStatus } from '../../../connection/shared/gateway'

const REFUSED: Readonly<Record<number, string>> = {
  401: '登录凭证验证失败，请修复连接或重新登录',
  403: '无本班设备登记权限，请由班主任扫码或用班级码登录',
}

export function connectionLine({ state, authenticated, registration }: Partial<RealtimeGatewayStatus>) {
  if (state === 'connected' || (!state && authenticated)) return { text: '已连接服务器', tone: 'connected' }
  if (state === 'verifying') return { text: '正在验证教室设备', tone: 'verifying warn' }
  return { text: REFUSED[Number(registration?.statusCode)] ?? '未连接服务器', tone: 'disconnected danger' }
}
