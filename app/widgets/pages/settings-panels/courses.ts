import { html } from 'lit-html'
import { displaySettingsPart } from '../../../display-settings/kit/display-settings-part'
import { ask } from '../../../page-kit/channels'
import { choice, restoreDefaults, toggle } from '../../../settings/kit/settings-fields'
import type { SettingsPanel } from '../../../settings/kit/settings-panel'
import { systemModeNotice } from '../../../settings/kit/system-mode-notice'

/** What this card sets. 系统模式, under which some of it has no effect, is set in another tab. */
const own = ['welcomeDisplayMode', 'welcomeNoScheduleMode', 'enableCourseDisplay', 'courseDisplayAutoExpand'] as const
const { defaults } = displaySettingsPart(...own)
const part = displaySettingsPart('mainWindowManualExpandOnly', ...own)

export default {
  id: 'displayTab',
  tabs: ['desktop/courses'],
  note: '设置欢迎页按课表显示，以及课程悬浮窗的展开方式。',
  ...part,
  saveLabel: () => '保存课程悬浮设置',
  saved: '显示设置已保存。',
  draw: (form) => html`
    ${systemModeNotice(form, '下面两种显示方式')}
    ${choice(form, 'welcomeDisplayMode', {
      label: '有课程表时显示方式',
      help: '建议保留“课间显示”，上课时主窗口不会自动弹出。',
      options: { break_only: '课间显示', always: '一直显示' },
    })}
    ${choice(form, 'welcomeNoScheduleMode', {
      label: '没有课程表时',
      help: '推荐使用“默认不显示”，避免没有课表数据时主窗口误弹出。',
      options: { minimize: '默认不显示（隐藏到托盘）', show: '仍然显示欢迎页' },
    })}
    ${toggle(form, 'enableCourseDisplay', {
      id: 'courseDisplayEnabledBtn',
      label: '独立悬浮课程表',
      help: '默认关闭。开启后才显示独立课程表悬浮窗。',
    })}
    ${toggle(form, 'courseDisplayAutoExpand', {
      id: 'courseDisplayAutoExpandBtn',
      label: '课程悬浮自动弹出',
      help: '控制课程表悬浮窗是否在课间和值日提醒结束后自动展开',
      more: '关闭后不会自动撑开课程悬浮窗，避免教师课间使用白板或展台时被弹窗打扰；教师仍可手动点击悬浮窗查看课程。',
      disabled: !form.values.enableCourseDisplay,
    })}`,
  drawButtons: (form) => html`
    <button id="closeCourseFloatingBtn" class="button soft" ?disabled=${form.busy}
      @click=${() => form.run(() => ask('disable-settings-floating-window', 'courses'))}>关闭课程悬浮窗</button>
    ${restoreDefaults(form, defaults)}`,
} satisfies SettingsPanel<typeof part.defaults>
