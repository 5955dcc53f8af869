import { html } from 'lit-html'
import type { SettingsForm, SettingsPanel } from '../../../settings/kit/settings-panel'
import { presets } from '../../shared/local-broadcast-presets'
import { EMPTY_TEXT, type TextDraft, textForm } from '../../shared/rule-drafts'
import { saveRule } from '../editor'
import { hearButton } from '../hear'
import { quickPreset, takeDraft } from '../quick-presets'
import { drawText } from '../rule-forms'

const drawPresets = (form: SettingsForm<TextDraft>) => html`
  <header class="playback-heading">
    <h3>常用本地广播</h3>
    <button class="button quiet" @click=${() => form.show('playback/builtin')}>全部系统内设 ›</button>
  </header>
  <div class="quick-presets">${presets.map((preset) => quickPreset(form, preset))}</div>`

/** Writes a text that this PC says at its times. */
export default {
  id: 'localRecurringTab',
  tabs: ['playback/custom'],
  title: '新建本机自动广播',
  note: '保存到本机，断网仍可按时提醒。电脑和客户端需保持运行；离线语音需本机有可用语音包。',
  load: async () => EMPTY_TEXT,
  async save(_edited, { values }) {
    const outcome = await saveRule(values, textForm(values, values), '本机自动广播已创建并启用。')
    return outcome.success ? { ...outcome, stored: EMPTY_TEXT } : outcome
  },
  saveLabel: () => '创建并启用',
  draw(form) {
    takeDraft(form)
    return drawText(form, 'localRule', drawPresets(form))
  },
  drawButtons: (form) => hearButton(form, { text: form.values.content, voiceType: form.values.voiceType }),
} satisfies SettingsPanel<TextDraft>
