import { html } from 'lit-html'
import { ask } from '../../../page-kit/channels'
import { type Field, row, toggle } from '../../../settings/kit/settings-fields'
import type { SettingsPanel } from '../../../settings/kit/settings-panel'
import type { DeviceExitApprovalSettings } from '../../shared/channels'

/** Shows a rule without a switch, since only the school can change it. */
const decided = (isOn: boolean, field: Field) => row(field, html`<span>${isOn ? '开启' : '关闭'}</span>`)

export default {
  id: 'exitApprovalTab',
  tabs: ['general/exit'],
  title: '退出审批设置',
  note: '退出是否需要教师确认，由学校统一设置；这里可以选择邮箱提醒。',
  load: () => ask('get-device-exit-approval-settings'),
  async save(edited) {
    const outcome = await ask('save-device-exit-approval-settings', edited)
    return outcome.success ? { success: true, stored: outcome.data } : outcome
  },
  saveLabel: () => '保存退出审批设置',
  saved: '退出审批设置已保存。',
  draw: (form) =>
    html`${[
      decided(form.values.requireForQuit, {
        label: '退出程序需要教师确认',
        help: '托盘、主面板、悬浮按钮、课程窗口里的退出程序都会等待教师允许。',
      }),
      decided(form.values.requireForLogout, {
        label: '退出账号需要教师确认',
        help: '退出当前教室端账号、返回登录页前需要教师允许。',
      }),
      toggle(form, 'emailNotify', {
        id: 'exitApprovalEmailNotify',
        label: '同时发送教师邮箱提醒',
        help: '服务器会复用教师绑定邮箱链路，提醒教师打开微信小程序处理。',
      }),
    ]}`,
} satisfies SettingsPanel<DeviceExitApprovalSettings>
