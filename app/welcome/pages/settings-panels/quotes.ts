import { html } from 'lit-html'
import { displaySettingsPart } from '../../../display-settings/kit/display-settings-part'
import { choice, linesEntry } from '../../../settings/kit/settings-fields'
import type { SettingsPanel } from '../../../settings/kit/settings-panel'
import { withLines } from '../lines-part'

const part = withLines(
  displaySettingsPart('quoteSourceMode', 'quoteLanguage', 'quoteGradeMode', 'quoteRotationMode', 'customQuotes'),
  'customQuotes',
)

const SAMPLE = [
  '今天也要认真听讲 | 班级自定义 | 课堂,专注',
  '把每一节课都学扎实，就是在进步。 | 班级自定义 | 学习,成长',
  'Stay focused and do the next right thing. | Custom English | English,Focus',
].join('\n')

export default {
  id: 'quoteTab',
  tabs: ['content/quotes'],
  title: '名言警句设置',
  note: '可在这里配置名言警句和自定义导入内容。',
  ...part,
  saveLabel: () => '保存名言设置',
  saved: '名言设置已保存。',
  draw: (form) => html`
    ${choice(form, 'quoteSourceMode', {
      id: 'sourceMode',
      label: '数据来源',
      options: { preset: '系统预设', custom: '自定义导入' },
    })}
    ${choice(form, 'quoteLanguage', {
      id: 'languageMode',
      label: '语言模式',
      options: { auto: '自动', zh: '中文', en: '英文', mixed: '中英混合' },
    })}
    ${choice(form, 'quoteGradeMode', {
      id: 'gradeMode',
      label: '年级策略',
      options: { auto: '自动判断', primary: '小学', middle: '初中', high: '高中' },
    })}
    ${choice(form, 'quoteRotationMode', {
      id: 'rotationMode',
      label: '显示方式',
      options: { daily: '按日期轮换', random: '随机显示' },
    })}
    ${linesEntry(form, 'customQuotes', {
      id: 'customQuotesInput',
      label: '自定义导入内容',
      placeholder: '每行一条，也支持：内容 | 来源 | 标签1,标签2',
      disabled: form.values.quoteSourceMode !== 'custom',
    })}`,
  drawButtons: (form) => html`
    <button id="fillSampleBtn" class="button soft" ?disabled=${form.busy}
      @click=${() => form.edit({ quoteSourceMode: 'custom', customQuotes: SAMPLE }, '已填入示例名言内容。')}>填入示例</button>`,
} satisfies SettingsPanel<typeof part.defaults>
