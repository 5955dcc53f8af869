import { displaySettingsPart } from '../../../display-settings/kit/display-settings-part'
import { restoreDefaults, toggle } from '../../../settings/kit/settings-fields'
import type { SettingsPanel } from '../../../settings/kit/settings-panel'

const part = displaySettingsPart('mainWindowManualExpandOnly')

export default {
  id: 'displayTab',
  tabs: ['general/system'],
  note: '设置启动显示、系统托盘运行方式与关机预约。',
  ...part,
  saveLabel: () => '保存启动设置',
  saved: '显示设置已保存。',
  draw: (form) =>
    toggle(form, 'mainWindowManualExpandOnly', {
      id: 'mainWindowManualExpandOnlyBtn',
      label: '系统模式',
      help: '程序启动后主窗口默认不弹出，直接最小化到系统托盘，用户无感运行',
      more: '开启后，程序启动完成会直接留在系统托盘/悬浮入口，不主动弹出主窗口；需要时再通过托盘“显示主窗口”或悬浮按钮手动打开。关闭后，启动完成允许显示主窗口。',
    }),
  drawButtons: (form) => restoreDefaults(form, part.defaults),
} satisfies SettingsPanel<typeof part.defaults>
