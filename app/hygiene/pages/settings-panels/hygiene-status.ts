import { html, nothing } from 'lit-html'
import { pendingCommits } from '../../../confirmations/kit/pending-commits'
import { orThrow } from '../../../desktop/shared/outcome'
import { ask } from '../../../page-kit/channels'
import type { SettingsPanel } from '../../../settings/kit/settings-panel'
import type { HygieneOverview } from '../../shared/channels'
import { type HygieneSession, LABELS, SESSIONS } from '../../shared/hygiene-confirmation-model'

function stateOf({ confirmed, active }: HygieneOverview, session: HygieneSession): string {
  if (confirmed.includes(session)) return '已人工确认'
  return active?.session === session ? '打扫中，等待确认' : '尚未确认'
}

function latest({ active, lastConfirmed }: HygieneOverview): string {
  if (active) return `当前未完成：${active.date}，等待主动确认`
  return lastConfirmed ? `最近人工确认：${lastConfirmed.date}` : '尚无人工完成记录'
}

export default {
  id: 'hygieneConfirmationTab',
  tabs: ['attendance/records', 'runtime/pending'],
  title: '卫生打扫状态',
  note: '未点击“确定打扫完毕”，始终保留未完成状态。',
  load: async () => orThrow(await ask('hygiene-confirmation-settings-get')),
  draw: (form) => {
    const { pending, lastIncomplete, lastError } = form.values
    const rows = pending.map(({ payload: { id, dutyDate, sessionType }, ...state }) => ({
      ...state,
      id,
      what: `${dutyDate} ${LABELS[sessionType]}`,
    }))
    return html`
      <ul class="list">
        <li>${SESSIONS.map((session) => html`<span class="grow">今日${LABELS[session]}：${stateOf(form.values, session)}</span>`)}</li>
        <li>待同步：${pending.length}次</li>
        <li>${latest(form.values)}</li>
        ${lastIncomplete ? html`<li>此前未确认：${lastIncomplete.date}，未记为完成</li>` : nothing}
        ${lastError ? html`<li>最近提醒状态：${lastError.date} ${lastError.message}</li>` : nothing}
      </ul>
      ${pendingCommits(form, rows, {
        question: '服务器拒绝了这条记录。取消后不再补传，本机人工确认仍保留。',
        discard: (id) => ask('hygiene-confirmation-discard', { id }),
      })}`
  },
  drawButtons: (form) => html`
    <button class="button soft" ?disabled=${form.busy} @click=${() => form.run(() => ask('hygiene-records-open'))}>值日参与记录 / 登记未扫地</button>
    <button class="button soft" ?disabled=${form.busy} @click=${() => form.run(() => ask('hygiene-confirmation-sync'))}>刷新并同步</button>`,
} satisfies SettingsPanel<HygieneOverview>
