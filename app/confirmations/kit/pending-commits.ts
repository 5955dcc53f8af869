import { html, nothing } from 'lit-html'
import type { Outcome } from '../../desktop/shared/outcome'
import { askConfirm } from '../../page-kit/dialogs'
import type { SettingsForm } from '../../settings/kit/settings-panel'

/** Something that the school does not have yet, as 设置中心 tells of it. */
export interface PendingRow {
  id: string
  /** The day and the session: `2025-03-10 上午`. */
  what: string
  error?: string
  /** The school refused it; people may give it up. */
  blocked?: boolean
}

/** Lists what the school does not have yet. People can give up what it has refused. */
export const pendingCommits = <Values extends object>(
  form: SettingsForm<Values>,
  rows: readonly PendingRow[],
  { question, discard }: { question: string; discard: (id: string) => Promise<Outcome> },
) => html`
  <ul class="list pending">
    ${rows.map(({ id, what, error, blocked }) => {
      const giveUp = async () => {
        if (await askConfirm(question, { yes: '取消补传', no: '保留', danger: true })) await form.run(() => discard(id))
      }
      return html`<li>
        <span class="grow">${what}：${error || '等待联网同步'}</span>
        ${blocked ? html`<button class="button soft danger" ?disabled=${form.busy} @click=${giveUp}>取消这条待同步记录</button>` : nothing}
      </li>`
    })}
  </ul>`
