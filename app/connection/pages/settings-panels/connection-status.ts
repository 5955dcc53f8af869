import { html, type TemplateResult } from 'lit-html'
import { chinaDateTime } from '../../../desktop/shared/china-time'
import { failure, type Outcome } from '../../../desktop/shared/outcome'
import { ask, listen, textForPeople } from '../../../page-kit/channels'
import { statusLines } from '../../../settings/kit/settings-fields'
import type { SettingsForm, SettingsPanel } from '../../../settings/kit/settings-panel'
import { type StatusText, wantsAttention } from '../../../settings/shared/status-text'
import { aboutDiagnosis, checksOf, diagnosisText, type EndpointDiagnostic } from '../../shared/diagnosis'
import type { RealtimeGatewayStatus } from '../../shared/gateway'

type Form = SettingsForm<RealtimeGatewayStatus>

/** What the last test or repair found, for whoever looks after the network. */
let report = ''
let shown: TemplateResult | string = ''
let isCopied = false

function lineOf({ authenticated, connected }: RealtimeGatewayStatus): StatusText {
  if (authenticated) return '已连接并完成身份验证'
  return connected ? '已连接，正在验证身份' : wantsAttention('连接已断开，等待重连')
}

/** Shows what `find` finds in place of what was there before. */
const examine = (form: Form, waiting: string, find: () => Promise<Outcome>) =>
  form.run(async (): Promise<Outcome> => {
    report = ''
    isCopied = false
    shown = waiting
    form.redraw()
    try {
      return await find()
    } catch (error) {
      shown = ''
      return failure(`操作未完成：${textForPeople(error) || '请稍后重试。'}`)
    }
  })

const test = (form: Form) =>
  examine(form, '正在测试各条线路，请稍候…', async () => {
    const found = await ask('desktop-connection-diagnose')
    report = diagnosisText(found)
    shown = html`${aboutDiagnosis(found).join('　')}<ul class="routes">${found.routes.map(drawRoute)}</ul>`
    return { success: true, message: '测试完成。' }
  })

const repair = (form: Form) =>
  examine(form, '正在清理连接状态并重新验证，请稍候…', async () => {
    const { success, message } = await ask('desktop-connection-repair')
    report = `修复时间：${chinaDateTime(Date.now())}\n${message}`
    shown = report
    return { success, message: success ? '修复完成。' : '尚未修复。' }
  })

/** A standby that waits for its turn is well, but is not the one to expect an answer from. */
function drawRoute(route: EndpointDiagnostic) {
  const { ok, eligible } = route.https ?? { ok: false }
  const [tone, state] = !ok || !route.websocket?.ok ? ['danger', '不可用'] : eligible ? ['', '可用'] : ['faint', '备用']
  return html`
    <li>
      <h3>${route.label}<span class="pill ${tone}">${state}</span></h3>
      <p>${route.host}</p>
      ${checksOf(route).map(([what, message, isWell]) => html`<p class=${isWell ? '' : 'failed'}><b>${what}</b>${message}</p>`)}
    </li>`
}

const copy = (form: Form) =>
  form.run(async () => {
    await navigator.clipboard.writeText(report)
    isCopied = true
    return undefined
  })

export default {
  id: 'connectionStatus',
  tabs: ['runtime/connection'],
  note: '测试各条服务器线路。修复会清理设备登记缓存和连接等待状态，保留登录资料、设备身份和本地作业。',
  load: () => ask('get-realtime-gateway-status'),
  follow: (take) => void listen('realtime-gateway-status', take),
  draw({ values }) {
    const { authenticated, reconnectAttempts, registration } = values
    const lines = { 实时通道: lineOf(values), 重连次数: `${reconnectAttempts}` }
    const isWaiting = !authenticated && registration.message !== ''
    return html`
      ${statusLines(isWaiting ? { ...lines, 设备登记: wantsAttention(registration.message) } : lines)}
      <div id="connectionDiagnosticResult" role="status">${shown}</div>`
  },
  drawButtons: (form) => html`
    <button class="button quiet" ?disabled=${form.busy || !report} @click=${() => copy(form)}>${isCopied ? '已复制诊断结果' : '复制诊断结果'}</button>
    <button class="button soft" ?disabled=${form.busy} @click=${() => repair(form)}>修复连接</button>
    <button class="button" ?disabled=${form.busy} @click=${() => test(form)}>连接测试</button>`,
} satisfies SettingsPanel<RealtimeGatewayStatus>
