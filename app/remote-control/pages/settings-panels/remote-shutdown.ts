import { html } from 'lit-html'
import { chinaDateTime } from '../../../desktop/shared/china-time'
import { ask, listen } from '../../../page-kit/channels'
import { row } from '../../../settings/kit/settings-fields'
import type { SettingsPanel } from '../../../settings/kit/settings-panel'
import type { RemoteShutdownSnapshot } from '../../shared/shutdown'

const time = (at: number) => chinaDateTime(at).replace(/\/0/g, '/')

function describe({ plan, countdownDeadline }: RemoteShutdownSnapshot): string {
  const weekly = plan?.repeatDays ? '按星期重复；下次 ' : ''
  const planned = plan && `关机预约：${weekly}${time(plan.shutdownAt)} 开始120秒倒计时（北京时间）`
  if (!countdownDeadline) return planned ?? '当前没有定时关机预约'
  return `正在关机倒计时，预计 ${time(countdownDeadline)} 关机（北京时间）。${planned ?? ''}`
}

export default {
  id: 'remoteShutdown',
  tabs: ['general/system'],
  title: '关机预约',
  load: () => ask('get-remote-shutdown-state'),
  follow(take) {
    listen('remote-shutdown-schedule-updated', () => {
      ask('get-remote-shutdown-state').then(take, (error) => console.warn('[settings] the shutdown plan is not known:', error))
    })
  },
  draw: (form) => row({ label: '教师远程关机', help: describe(form.values) }, ''),
  drawButtons: (form) => html`
    <button id="cancelRemoteShutdownBtn" class="button soft" ?disabled=${form.busy} @click=${() => form.run(cancel)}>取消关机预约 / 倒计时</button>`,
} satisfies SettingsPanel<RemoteShutdownSnapshot>

async function cancel() {
  const outcome = await ask('cancel-remote-shutdown-schedule')
  return outcome.success ? { ...outcome, message: '已取消关机预约及倒计时' } : outcome
}
