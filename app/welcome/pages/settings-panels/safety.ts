import { html } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { displaySettingsPart } from '../../../display-settings/kit/display-settings-part'
import { choice, linesEntry, toggle } from '../../../settings/kit/settings-fields'
import type { SettingsPanel } from '../../../settings/kit/settings-panel'
import { systemModeNotice } from '../../../settings/kit/system-mode-notice'
import { serializeLines } from '../../shared/custom-lines'
import { getSafetyTips } from '../../shared/welcome-quotes'
import { withLines } from '../lines-part'

const part = withLines(
  displaySettingsPart('mainWindowManualExpandOnly', 'welcomeAutoSwitchEnabled', 'safetyTipSourceMode', 'safetyTipMode', 'customSafetyTips'),
  'customSafetyTips',
)
const presets = (mode: string) => serializeLines(getSafetyTips(mode))

export default {
  id: 'safetyTab',
  tabs: ['content/safety'],
  title: '安全提示设置',
  note: '设置数据来源、预设模式和自定义内容。',
  ...part,
  saveLabel: () => '保存安全提示设置',
  saved: '安全提示设置已保存。',
  draw: (form) => html`
    ${systemModeNotice(form, '欢迎页自动收起/展开')}
    ${toggle(form, 'welcomeAutoSwitchEnabled', {
      label: '启用欢迎页自动收起/展开',
      help: '开启后会按作息时间自动切换欢迎页：上课前 1 分钟收起，下课后 2 分钟再展开。',
    })}
    ${choice(form, 'safetyTipSourceMode', {
      id: 'safetySourceMode',
      label: '数据来源',
      options: { preset: '系统预设', custom: '自定义导入' },
    })}
    ${choice(form, 'safetyTipMode', {
      label: '预设模式',
      options: { mixed: '每日安全 + 健康提示', safety: '仅每日安全', learning_health: '仅健康提示' },
    })}
    <div class="safety-tips">
      <div class="setting lines">
        <label for="presetSafetyTipsPreview">系统预设内容</label>
        <textarea id="presetSafetyTipsPreview" class="input" rows="5" readonly .value=${live(presets(form.values.safetyTipMode))}></textarea>
      </div>
      ${linesEntry(form, 'customSafetyTips', {
        id: 'customSafetyTipsInput',
        label: '自定义导入内容',
        help: '选择“自定义导入”后，这里的内容会直接用于欢迎页。',
        placeholder: '每行一条，也支持：内容 | 分类 | 标签1,标签2',
        disabled: form.values.safetyTipSourceMode !== 'custom',
      })}
    </div>`,
  drawButtons: (form) => html`
    <button id="loadPresetSafetyBtn" class="button soft" ?disabled=${form.busy}
      @click=${() =>
        form.edit(
          { safetyTipSourceMode: 'custom', customSafetyTips: presets(form.values.safetyTipMode) },
          '已把当前预设载入编辑区。',
        )}>载入当前预设到编辑区</button>`,
} satisfies SettingsPanel<typeof part.defaults>
