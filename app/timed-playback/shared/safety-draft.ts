import { WEEKDAYS } from '../../desktop/shared/china-time'
import { type DailySafetyPresetConfiguration, USUAL_FORM } from './daily-safety-plan'
import { breakRecommendations, byCategory, firstByCategory, presets, weekdayRecommendations } from './daily-safety-presets'

/** A plan as a teacher edits it: of the library's texts it only knows the keys. */
export type SafetyDraft = Omit<DailySafetyPresetConfiguration, 'fixedTemplate' | 'selectedTemplates' | 'pool' | 'strategy'> & {
  strategy: 'selected' | 'random' | 'recommended'
  selectedKeys: string[]
}

/** A theme for each weekday, and one for each break: further on in its category each time. */
const weekdayPlan = weekdayRecommendations.flatMap(({ weekday, category }, place) => {
  const template = firstByCategory(category, place)
  return template ? { weekday, template } : []
})
const breakSequence = breakRecommendations.flatMap((category, place) => firstByCategory(category, place) ?? [])

export function safetyDraftOf(saved?: DailySafetyPresetConfiguration): SafetyDraft {
  if (!saved) {
    const selectedKeys = presets.slice(0, 1).map(({ key }) => key)
    return { ...USUAL_FORM, strategy: 'selected', weekdayPlan, breakSequence, selectedKeys }
  }
  const { fixedTemplate, selectedTemplates, pool, strategy, ...form } = saved
  const isFixed = strategy === 'fixed'
  return {
    ...form,
    strategy: isFixed ? 'selected' : strategy,
    selectedKeys: (isFixed ? [fixedTemplate] : selectedTemplates).map(({ key }) => key),
  }
}

/** A plan as it is saved, with all texts that it needs. */
export function planOf({ selectedKeys, ...form }: SafetyDraft): DailySafetyPresetConfiguration {
  const selectedTemplates = presets.filter(({ key }) => selectedKeys.includes(key))
  const [fixedTemplate = presets[0]] = selectedTemplates
  return {
    ...form,
    selectedTemplates,
    fixedTemplate: fixedTemplate as DailySafetyPresetConfiguration['fixedTemplate'],
    pool: byCategory(form.category),
  }
}

/** The library's texts of a category that say what was looked for. */
export function findTexts(category: string, wanted: string) {
  const sought = wanted.trim().toLowerCase()
  return byCategory(category).filter((text) =>
    [text.title, text.content, text.categoryLabel].some((words) => words.toLowerCase().includes(sought)),
  )
}

const BREAKS_SHOWN = 5

/** What a recommended plan says when. */
export function recommendedTexts({
  recommendationMode,
  weekdayPlan,
  breakSequence,
}: SafetyDraft): { when: string; text: string; content: string }[] {
  const row = (when: string, { categoryLabel, title, content }: { categoryLabel: string; title: string; content: string }) => ({
    when,
    text: `${categoryLabel || '安全提醒'} · ${title}`,
    content,
  })
  if (recommendationMode === 'weekday') {
    return weekdayPlan.map(({ weekday, template }) => row(WEEKDAYS[weekday - 1] ?? `星期${weekday}`, template))
  }
  const shown = breakSequence.slice(0, BREAKS_SHOWN).map((template, index) => row(`第 ${index + 1} 课间`, template))
  const goesOn = breakSequence.length > BREAKS_SHOWN
  return goesOn ? [...shown, { when: '继续轮换', text: '后续课间按推荐主题顺序循环', content: '' }] : shown
}
