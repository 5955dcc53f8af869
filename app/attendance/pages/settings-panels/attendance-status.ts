import { html, nothing } from 'lit-html'
import { pendingCommits } from '../../../confirmations/kit/pending-commits'
import { orThrow } from '../../../desktop/shared/outcome'
import { text } from '../../../desktop/shared/read'
import { ask } from '../../../page-kit/channels'
import type { SettingsPanel } from '../../../settings/kit/settings-panel'
import { LABELS } from '../../shared/attendance-plans'
import type { AttendanceOverview } from '../../shared/confirmation-channels'

const SOURCES: Record<string, string> = {
  manual_all: '人工确认全勤',
  manual_exceptions: '人工登记异常',
  timeout_default: '超时默认全勤',
}

export default {
  id: 'scheduledAttendanceTab',
  tabs: ['attendance/records', 'runtime/pending'],
  title: '考勤运行状态',
  note: '区分人工确认、超时默认与本地待同步。',
  load: async () => orThrow(await ask('attendance-confirmation-settings-get')),
  draw: (form) => {
    const { pending, lastResult, lastIncomplete } = form.values
    const rows = pending.map(({ payload: { id, attendanceDate, sessionType, marks }, ...state }) => ({
      ...state,
      id,
      what: `${attendanceDate} ${LABELS[sessionType]}${marks?.words ? `（${marks.words}）` : ''}`,
    }))
    return html`
      <ul class="list">
        <li>待同步：${pending.length}次</li>
        <li>${lastResult ? `最近提交：${SOURCES[text(lastResult.source)] ?? '已登记'}` : '尚无提交记录'}</li>
        ${lastIncomplete ? html`<li>最近未提交：${lastIncomplete.date} ${LABELS[lastIncomplete.session]}（${lastIncomplete.marked}），请核对是否已登记</li>` : nothing}
      </ul>
      ${pendingCommits(form, rows, {
        question: '该记录被服务器拒绝。取消后将不再补传，请通过考勤管理核对更正。',
        discard: (id) => ask('attendance-confirmation-discard', { id }),
      })}
      <p class="faint">预览不会保存真实考勤；正式计划需手动开启。</p>`
  },
  drawButtons: (form) => html`
    <button class="button soft" ?disabled=${form.busy} @click=${() => form.run(() => ask('attendance-confirmation-sync'))}>刷新并同步</button>`,
} satisfies SettingsPanel<AttendanceOverview>
