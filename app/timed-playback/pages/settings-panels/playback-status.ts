import { statusLines } from '../../../settings/kit/settings-fields'
import type { SettingsPanel } from '../../../settings/kit/settings-panel'
import type { LocalRecurringStateView } from '../../shared/local-recurring-rule'
import { followState, loadState } from '../reminders'

type Values = Pick<LocalRecurringStateView, 'enabled' | 'rules'>

const stateOf = (enabled: boolean) => (enabled ? '已启用' : '已停用')

export default {
  id: 'playbackStatus',
  tabs: ['runtime/features'],
  title: '本机功能开关',
  note: '开关状态不代表当前正在播放。',
  load: loadState,
  follow: (take) => followState(({ state }) => take(state)),
  draw: ({ values: { enabled, rules } }) =>
    statusLines({
      每日安全: stateOf(enabled.dailySafety),
      定时广播: stateOf(enabled.scheduledBroadcasts),
      语音提醒: stateOf(enabled.voiceReminders),
      本机规则: `${rules.length}条`,
    }),
} satisfies SettingsPanel<Values>
