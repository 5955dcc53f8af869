import { html } from 'lit-html'
import { tellShell } from '../../../dashboard/kit/shell-messages'
import type { Outcome } from '../../../desktop/shared/outcome'
import { tell } from '../../../page-kit/channels'
import { statusLines } from '../../../settings/kit/settings-fields'
import type { SettingsForm, SettingsPanel } from '../../../settings/kit/settings-panel'

const checkNow = (form: SettingsForm) =>
  form.run(async (): Promise<Outcome> => {
    tellShell('dashboard-show-update')
    tell('check-for-update')
    return { success: true, message: '已开始手动检查更新，请留意更新提示。' }
  })

export default {
  id: 'updateTab',
  tabs: ['general/updates', 'runtime/version'],
  title: '桌面客户端更新',
  load: async () => ({}),
  draw: () => statusLines({ 自动更新: '由学校统一推送，到时会有提示', 手动检查: '可用' }),
  drawButtons: (form) => html`<button class="button soft" ?disabled=${form.busy} @click=${() => checkNow(form)}>手动检查更新</button>`,
} satisfies SettingsPanel
