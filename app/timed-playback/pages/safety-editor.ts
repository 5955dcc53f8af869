import { html, nothing, type TemplateResult } from 'lit-html'
import { live } from 'lit-html/directives/live.js'
import { failure } from '../../desktop/shared/outcome'
import { ask } from '../../page-kit/channels'
import { insteadOfContent } from '../../page-kit/instead-of-content'
import { choice, numberEntry, selection, timeEntry, toggle } from '../../settings/kit/settings-fields'
import type { SettingsForm } from '../../settings/kit/settings-panel'
import { type DailySafetyPresetConfiguration, normalizeDailySafetyPresetConfiguration } from '../shared/daily-safety-plan'
import { byCategory, categories, presets } from '../shared/daily-safety-presets'
import { DISPLAY_MODES, VOICES } from '../shared/rule-labels'
import { findTexts, planOf, recommendedTexts, type SafetyDraft, safetyDraftOf } from '../shared/safety-draft'
import type { Editor } from './editor'
import { hearButton } from './hear'

type Form = SettingsForm<SafetyDraft>

const categoryOptions = {
  all: `全部分类（${presets.length} 条）`,
  ...Object.fromEntries(categories.map(({ value, label }) => [value, label])),
}

/** Arranges the texts of the daily safety reminder. */
export function safetyEditor(saved: unknown, notice?: Editor['notice']): Editor<SafetyDraft> {
  let category = 'all'
  let wanted = ''

  function drawLibrary(form: Form) {
    const { selectedKeys, voiceType } = form.values
    const found = findTexts(category, wanted)
    const look = (change: () => void) => {
      change()
      form.redraw()
    }
    const choose = (key: string, isChosen: boolean) =>
      form.edit({ selectedKeys: isChosen ? [...selectedKeys, key] : selectedKeys.filter((other) => other !== key) })
    return html`
      <div class="safety-search">
        <select class="input" aria-label="筛选分类" @change=${({ target }: Event) => look(() => (category = (target as HTMLSelectElement).value))}>
          ${Object.entries(categoryOptions).map(([value, label]) => html`<option value=${value} .selected=${live(value === category)}>${label}</option>`)}
        </select>
        <input class="input" type="search" aria-label="搜索内容" placeholder="输入主题或关键词" .value=${live(wanted)}
          @input=${({ target }: Event) => look(() => (wanted = (target as HTMLInputElement).value))}>
      </div>
      <div class="playback-heading">
        <b role="status">已选 ${selectedKeys.length} 条</b>
        <button class="button quiet" @click=${() => form.edit({ selectedKeys: [...new Set([...selectedKeys, ...found.map(({ key }) => key)])] })}>勾选筛选结果</button>
        <button class="button quiet" ?disabled=${!selectedKeys.length} @click=${() => form.edit({ selectedKeys: [] })}>清空</button>
      </div>
      ${found.length ? nothing : insteadOfContent('shield', '该分类暂无安全内容。')}
      <ul class="list safety-texts">
        ${found.map(
          ({ key, title, categoryLabel, content }) => html`
            <li>
              <label class="check grow">
                <input type="checkbox" .checked=${live(selectedKeys.includes(key))} @change=${({ target }: Event) => choose(key, (target as HTMLInputElement).checked)}>
                <span><b>${title}</b><span>${categoryLabel} · ${content}</span></span>
              </label>
              ${hearButton(form, { text: content, voiceType, name: title })}
            </li>`,
        )}
      </ul>`
  }

  const drawRandom = (form: Form) => html`
    ${selection(form, 'category', { id: 'dailySafetyRandomCategory', label: '随机范围', options: categoryOptions })}
    <div class="setting">
      <div><b>内容数量</b><p>每天自动换一条，当天内容保持不变。</p></div>
      <span>${byCategory(form.values.category).length} 条预设参与轮换</span>
    </div>`

  const drawRecommended = (form: Form) => html`
    ${choice(form, 'recommendationMode', { label: '推荐方式', options: { weekday: '按星期', break: '按课间' } })}
    <ul class="list safety-texts">
      ${recommendedTexts(form.values).map(
        ({ when, text, content }) => html`
          <li>
            <b class="when">${when}</b><span class="grow">${text}</span>
            ${content ? hearButton(form, { text: content, voiceType: form.values.voiceType, name: text }) : nothing}
          </li>`,
      )}
    </ul>`

  const arrangements: Record<SafetyDraft['strategy'], (form: Form) => TemplateResult> = {
    selected: drawLibrary,
    random: drawRandom,
    recommended: drawRecommended,
  }

  return {
    heading: '每日安全内容编排',
    notice,
    draft: safetyDraftOf(saved ? normalizeDailySafetyPresetConfiguration(saved) : undefined),
    saveLabel: '保存并启用',
    leaveLabel: '收起',
    draw(form) {
      const { strategy, recommendationMode, enableTts } = form.values
      const followsBreaks = strategy === 'recommended' && recommendationMode === 'break'
      return html`
        <div class="playback-sides">
          <div>
            ${choice(form, 'strategy', { label: '播放内容', options: { selected: '勾选播放内容', random: '系统随机', recommended: '系统推荐' } })}
            ${arrangements[strategy](form)}
          </div>
          <div>
            ${
              followsBreaks
                ? numberEntry(form, 'breakOffsetMinutes', { id: 'dailySafetyBreakOffset', label: '课间开始后（分钟）', least: 0, most: 20 })
                : timeEntry(form, 'scheduleTime', { label: '播放时间' })
            }
            ${choice(form, 'displayMode', { id: 'dailySafetyDisplayMode', label: '显示方式', options: DISPLAY_MODES })}
            ${numberEntry(form, 'popupDuration', { id: 'dailySafetyPopupDuration', label: '显示时长（秒）', least: 10, most: 3600, step: 10 })}
            ${toggle(form, 'enableTts', { id: 'dailySafetyEnableTts', label: '启用语音播报' })}
            ${selection(form, 'voiceType', { id: 'dailySafetyVoiceType', label: '语音类型', options: VOICES, disabled: !enableTts })}
            <p class="faint">即时广播到达时，本地提醒自动停止让路。</p>
          </div>
        </div>`
    },
    async save(draft) {
      if (draft.strategy === 'selected' && !draft.selectedKeys.length) return failure('请至少勾选一条每日安全内容')
      const answer = await ask('configure-local-daily-safety-preset', { configuration: planOf(draft) })
      if (!answer.success) return answer
      const kept = answer.state.systemPresets.dailySafety?.configuration as DailySafetyPresetConfiguration | undefined
      return { success: true, message: answer.message, warning: answer.usedFallback, draft: kept ? safetyDraftOf(kept) : draft }
    },
  }
}
