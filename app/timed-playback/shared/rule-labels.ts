import { chinaClock, chinaDate, chinaWeekday, WEEKDAYS } from '../../desktop/shared/china-time'
import type { LocalRecurringRule, RecurringRuleView } from './local-recurring-rule'

export const VOICES: Readonly<Record<string, string>> = {
  'female-lively': '女声活泼',
  'female-gentle': '女声温柔',
  'female-mature': '女声成熟',
  'male-lively': '男声活泼',
  'male-news': '男声播音',
  'male-deep': '男声沉稳',
}

export const DISPLAY_MODES = { banner: '顶部横幅', popup: '弹窗', fullscreen: '全屏' } as const

/** Where a rule comes from. */
export function sourceLabel({ module, systemPresetLabel, locallyCreated, messageType }: LocalRecurringRule): string {
  if (module === 'dailySafety') return '每日安全提示'
  if (module === 'voiceReminders') return '小程序语音提醒'
  if (systemPresetLabel) return systemPresetLabel
  if (!locallyCreated) return '服务器固定广播'
  return messageType === 'audio' ? '本地音频' : '本机创建'
}

/** The days on which a rule plays. */
export function daysLabel({ scheduleType, specificDate, weekdays }: LocalRecurringRule): string {
  if (scheduleType === 'daily') return '每天'
  if (scheduleType === 'once') return specificDate || '指定日期'
  return WEEKDAYS.filter((_, index) => weekdays.includes(index + 1)).join('、') || '每周'
}

/** When a rule plays next. */
export function localDateTimeLabel(at: number | null): string {
  if (!at) return '暂无下一次'
  const [, month, day] = chinaDate(at).split('-')
  return `${month}/${day} ${WEEKDAYS[chinaWeekday(at) - 1]} ${chinaClock(at)}`
}

export function voiceLabel({ enableTts, voiceType, messageType, mediaItems = [], repeatCount }: LocalRecurringRule): string {
  if (enableTts) return `语音：${VOICES[voiceType] ?? (voiceType || '默认')}`
  return messageType === 'audio' ? `${mediaItems.length} 个音频 · ${repeatCount || 1} 轮` : '不启用文字转语音'
}

/** What the class will hear. */
export function contentLabel(rule: LocalRecurringRule): string {
  const { messageType, mediaItems = [], contentStrategy, contentPool = [], safetyCategoryLabel, title, content } = rule
  if (messageType === 'audio' && mediaItems.length) return mediaItems.map(({ name }) => name).join(' → ')
  if (contentStrategy === 'random') return `系统随机：${contentPool.length} 条预设`
  if (contentStrategy === 'selected') return `自选轮换：${contentPool.length} 条预设`
  if (contentStrategy === 'recommended') return `系统推荐：${safetyCategoryLabel || title || '安全主题'}`
  return content
}

/** Whether it plays, as far as the switches of this PC go. */
export const isActive = ({ moduleEnabled, locallyDisabled }: RecurringRuleView) => moduleEnabled && !locallyDisabled
