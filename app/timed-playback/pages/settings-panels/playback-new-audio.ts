import type { SettingsPanel } from '../../../settings/kit/settings-panel'
import { type AudioDraft, audioForm, EMPTY_AUDIO } from '../../shared/rule-drafts'
import { saveRule } from '../editor'
import { drawAudio, stopButton } from '../rule-forms'

/** Brings sound files to this PC, which it plays at their times. */
export default {
  id: 'localRecurringTab',
  tabs: ['playback/audio'],
  title: '新建本地音频广播',
  load: async () => EMPTY_AUDIO,
  async save(_edited, { values }) {
    const outcome = await saveRule(values, audioForm(values), '本地音频广播已创建并启用。')
    return outcome.success ? { ...outcome, stored: EMPTY_AUDIO } : outcome
  },
  saveLabel: () => '创建并启用',
  draw: (form) => drawAudio(form, 'localAudio'),
  drawButtons: stopButton,
} satisfies SettingsPanel<AudioDraft>
