import { html } from 'lit-html'
import { dailyPlan } from '../../../confirmations/kit/daily-plan'
import { type Outcome, orThrow } from '../../../desktop/shared/outcome'
import { ask } from '../../../page-kit/channels'
import type { SettingsPanel } from '../../../settings/kit/settings-panel'
import {
  type HygieneConfirmationConfig,
  type HygieneSession,
  LABELS,
  normalizeConfig,
  SESSIONS,
} from '../../shared/hygiene-confirmation-model'

async function preview(session: HygieneSession): Promise<Outcome> {
  const outcome = await ask('hygiene-confirmation-open', { session })
  return outcome.success ? { success: true, message: `已打开${LABELS[session]}值日名单预览，不保存完成记录。` } : outcome
}

export default {
  id: 'hygieneConfirmationTab',
  tabs: ['attendance/hygiene'],
  title: '卫生打扫确认',
  note: '到时持续置顶显示今日值日生，累计分钟与秒；主动确认后停止计时。重启、锁屏和断网不会自动记为完成。',
  async load() {
    const { plans } = orThrow(await ask('hygiene-confirmation-settings-get'))
    return { plans }
  },
  async save(edited, { values }) {
    // Plans that cannot be followed are refused here, before they are sent.
    normalizeConfig(values)
    const outcome = await ask('hygiene-confirmation-settings-save', edited)
    return outcome.success ? { success: true, stored: { plans: outcome.plans } } : outcome
  },
  saveLabel: () => '保存卫生设置',
  saved: '卫生提醒设置已保存。只有主动确认打扫完毕才会记为完成。',
  draw: (form) => html`
    ${SESSIONS.map((session) =>
      dailyPlan(form, {
        session,
        title: `${LABELS[session]}打扫`,
        preview: { label: `预览${LABELS[session]}卫生弹窗`, open: () => preview(session) },
      }),
    )}
    <p class="faint">早、中、晚的提醒时间和执行星期分别保存；确认其中一次不影响其他时段。</p>`,
} satisfies SettingsPanel<HygieneConfirmationConfig>
