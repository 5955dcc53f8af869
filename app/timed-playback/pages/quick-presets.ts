import { html } from 'lit-html'
import { askConfirm } from '../../page-kit/dialogs'
import type { SettingsForm } from '../../settings/kit/settings-panel'
import { draftOf, type LocalBroadcastPreset } from '../shared/local-broadcast-presets'
import type { TextDraft } from '../shared/rule-drafts'

/** The form of a new text, once it has been seen. */
let newText: SettingsForm<TextDraft> | undefined
/** The chosen text, until that form is there to take it. */
let waiting: TextDraft | undefined

/** What most classes want to hear. A text goes into the form of a new rule; nothing plays before a teacher has saved it. */
export function quickPreset(form: Pick<SettingsForm, 'show'>, preset: LocalBroadcastPreset) {
  const { builtin, title, summary, time } = preset
  const choose = async () => {
    if (builtin) return form.show('playback/builtin', `edit-${builtin}`)
    if (newText?.values.content.trim() && !(await askConfirm('用所选预设替换当前尚未保存的内容？'))) return
    waiting = draftOf(preset)
    form.show('playback/custom')
  }
  return html`
    <button title=${summary} @click=${choose}>
      <b>${title}</b><span>${builtin ? '系统内设' : '周一至周五'} · ${time}</span><p>${summary}</p>
    </button>`
}

/** Puts the chosen text into the form, which is being drawn. */
export function takeDraft(form: SettingsForm<TextDraft>): void {
  newText = form
  if (!waiting) return
  const draft = waiting
  waiting = undefined
  queueMicrotask(() => form.edit(draft, '已填入预设。请确认播放时间，点击“创建并启用”后生效。'))
}
