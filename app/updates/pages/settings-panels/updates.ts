import { html } from 'lit-html'
import { tellShell } from '../../../dashboard/kit/shell-messages'
import type { Outcome } from '../../../desktop/shared/outcome'
import { ask, tell } from '../../../page-kit/channels'
import { statusLines, toggle } from '../../../settings/kit/settings-fields'
import type { SettingsForm, SettingsPanel } from '../../../settings/kit/settings-panel'

type Values = { autoUpdate: boolean }

const checkNow = (form: SettingsForm<Values>) =>
  form.run(async (): Promise<Outcome> => {
    tellShell('dashboard-show-update')
    tell('check-for-update')
    return { success: true, message: '已开始手动检查更新，请留意更新提示。' }
  })

const isOverview = (tab: SettingsForm['tab']) => tab === 'runtime/version'

export default {
  id: 'updateTab',
  tabs: ['general/updates', 'runtime/version'],
  title: '桌面客户端更新',
  load: async (): Promise<Values> => ({ autoUpdate: (await ask('get-desktop-update-settings')).autoUpdate }),
  async save({ autoUpdate }) {
    const outcome = await ask('save-desktop-update-settings', { autoUpdate })
    return outcome.success ? { ...outcome, stored: { autoUpdate: outcome.data.autoUpdate } } : outcome
  },
  saveLabel: (tab) => (isOverview(tab) ? '' : '保存更新设置'),
  saved: '更新设置已保存。',
  draw: (form) =>
    isOverview(form.tab)
      ? statusLines({ 自动更新: form.values.autoUpdate ? '已开启' : '已关闭', 手动检查: '可用' })
      : toggle(form, 'autoUpdate', {
          id: 'desktopAutoUpdateEnabled',
          label: '启动时自动检查更新',
          help: '开启后，桌面客户端启动约 5 秒后会自动检查是否有新版本。',
        }),
  drawButtons: (form) => html`<button class="button soft" ?disabled=${form.busy} @click=${() => checkNow(form)}>手动检查更新</button>`,
} satisfies SettingsPanel<Values>
