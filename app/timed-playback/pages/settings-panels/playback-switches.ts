import { html } from 'lit-html'
import { chinaDateTime } from '../../../desktop/shared/china-time'
import { ask } from '../../../page-kit/channels'
import { onOff } from '../../../settings/kit/settings-fields'
import type { SettingsForm, SettingsPanel } from '../../../settings/kit/settings-panel'
import type { RecurringModule } from '../../shared/local-recurring-rule'
import { followState, loadState, type Reminders, telling } from '../reminders'

const modules: readonly [RecurringModule, id: string, label: string, on: string, off: string][] = [
  ['dailySafety', 'localDailySafetyEnabled', '每日安全提示', '本机每日安全提示已启用。', '本机每日安全提示已关闭。'],
  ['scheduledBroadcasts', 'localScheduledBroadcastsEnabled', '固定定时广播', '本机固定广播已启用。', '本机固定广播已关闭。'],
  ['voiceReminders', 'localVoiceRemindersEnabled', '小程序语音提醒', '本机语音提醒已启用。', '本机语音提醒已暂停，规则仍保留。'],
]

function figures({ values: { state } }: SettingsForm<Reminders>): [label: string, value: string | number, note: string][] {
  const count = (module: RecurringModule) => state.rules.filter((rule) => rule.module === module && !rule.locallyCreated).length
  return [
    ['安全提示', count('dailySafety'), '已保存到本机的每日安全规则'],
    ['服务器广播', count('scheduledBroadcasts'), '从管理后台同步的每日、每周广播'],
    ['语音提醒', count('voiceReminders'), '从小程序同步并保存在本机的提醒'],
    ['本机创建', state.localRuleCount, '只存在于当前教室电脑的自动广播'],
    ['本地删除', state.deletedCount, '当前教室已忽略的服务器规则'],
    ['最近同步', state.syncedAt ? chinaDateTime(state.syncedAt) : '尚未同步', '断网时继续使用本机已有规则'],
  ]
}

/** Pauses a whole kind of reminders, and says how many there are. */
export default {
  id: 'localRecurringTab',
  tabs: ['playback/modules'],
  title: '本地执行开关',
  note: '规则同步到本机后由桌面客户端计时执行，断网不会影响已经保存的每日、每周任务。关闭模块会暂停该类全部任务但保留规则；单条任务可在任务管理中暂停、恢复或删除。',
  load: async () => ({ state: await loadState() }),
  follow: followState,
  draw: (form) => html`
    ${modules.map(([moduleName, id, label, on, off]) =>
      onOff({ id, label, disabled: form.busy }, form.values.state.enabled[moduleName], (enabled) =>
        form.run(() => telling(ask('set-local-recurring-module-enabled', { moduleName, enabled }), enabled ? on : off)),
      ),
    )}
    <dl class="playback-figures">
      ${figures(form).map(([label, value, note]) => html`<div><dt>${label}</dt><dd class="numbers">${value}</dd><p>${note}</p></div>`)}
    </dl>`,
} satisfies SettingsPanel<Reminders>
