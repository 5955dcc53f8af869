import { lessonTimes } from '../../class-data/shared/lessons'
import { clockOf, minutes } from '../../desktop/shared/china-time'
import { between, fields, first, list, number, text, word } from '../../desktop/shared/read'
import type { PresetRule } from './builtin-presets'
import { get } from './daily-safety-presets'
import { isReading, SCHOOL_DAYS, taughtSlots, weekdaysOf } from './lessons'
import type { ContentPoolEntry, ContentStrategy } from './local-recurring-rule'
import { normalizeContentPool } from './local-rule'
import { bounded } from './rule-reading'

/** How the class hears its daily reminders of safety, with all texts that this needs. */
export type DailySafetyPresetConfiguration = {
  strategy: ContentStrategy
  /** What `recommended` means: a theme for each weekday, or a text after each break. */
  recommendationMode: 'weekday' | 'break'
  scheduleTime: string
  /** How long after the end of a lesson the reminder comes. */
  breakOffsetMinutes: number
  displayMode: 'banner' | 'popup' | 'fullscreen'
  popupDuration: number
  enableTts: boolean
  voiceType: string
  /** Where the texts of `random` are from; `all` for everywhere. */
  category: string
  fixedTemplate: ContentPoolEntry
  selectedTemplates: ContentPoolEntry[]
  pool: ContentPoolEntry[]
  weekdayPlan: { weekday: number; template: ContentPoolEntry }[]
  breakSequence: ContentPoolEntry[]
}

export const USUAL_FORM = {
  recommendationMode: 'weekday',
  scheduleTime: '07:40',
  breakOffsetMinutes: 1,
  displayMode: 'banner',
  popupDuration: 180,
  enableTts: true,
  voiceType: 'female-lively',
  category: 'all',
} as const

/** From Monday to Friday. */
const USUAL_TEXTS = normalizeContentPool(['anti-bullying', 'drowning-prevent', 'anti-fraud', 'traffic-trip', 'weekend-safe'].map(get))
const [MONDAY] = USUAL_TEXTS as [ContentPoolEntry]
/** When breaks begin where neither timetable nor bells tell of any. */
const USUAL_BREAKS = ['09:40', '10:40', '15:00', '16:00']
const LONGEST = { key: 100, title: 120, content: 1000, category: 50, categoryLabel: 50 }

/** A plan as it came from a page or the disk: what it lacks is as usual. */
export function normalizeDailySafetyPresetConfiguration(given: unknown): DailySafetyPresetConfiguration {
  const plan = fields(given)
  const pool = templates(plan.pool)
  const fixedTemplate = template(plan.fixedTemplate) ?? pool[0] ?? MONDAY
  return {
    strategy: word(plan.strategy, 'selected', 'fixed', 'random', 'recommended'),
    recommendationMode: word(plan.recommendationMode, 'weekday', 'break'),
    scheduleTime: clockOf(minutes(plan.scheduleTime) ?? (minutes(USUAL_FORM.scheduleTime) as number)),
    breakOffsetMinutes: between(Math.round(number(plan.breakOffsetMinutes ?? USUAL_FORM.breakOffsetMinutes)) || 0, 0, 20),
    displayMode: word(plan.displayMode, 'banner', 'popup', 'fullscreen'),
    popupDuration: bounded(plan.popupDuration, USUAL_FORM.popupDuration, 10, 3600),
    enableTts: plan.enableTts !== false,
    voiceType: text(plan.voiceType).slice(0, 50) || USUAL_FORM.voiceType,
    category: text(plan.category).slice(0, 50) || USUAL_FORM.category,
    fixedTemplate,
    selectedTemplates: filledOr(templates(plan.selectedTemplates), [fixedTemplate]),
    pool: filledOr(pool, USUAL_TEXTS),
    weekdayPlan: filledOr(weekdayPlan(plan.weekdayPlan), weekdayPlan(USUAL_TEXTS.map((template) => ({ template })))),
    breakSequence: filledOr(templates(plan.breakSequence), USUAL_TEXTS),
  }
}

const filledOr = <Item>(items: Item[], otherwise: Item[]) => (items.length ? items : otherwise)

function templates(given: unknown): ContentPoolEntry[] {
  return normalizeContentPool(given, 'template').map((entry) => {
    const names = Object.keys(LONGEST) as (keyof ContentPoolEntry)[]
    return Object.fromEntries(names.map((name) => [name, entry[name].slice(0, LONGEST[name])])) as ContentPoolEntry
  })
}

const template = (given: unknown) => templates([given])[0]

function weekdayPlan(given: unknown): DailySafetyPresetConfiguration['weekdayPlan'] {
  return list(given)
    .flatMap((entry, index) => {
      const own = template(fields(entry).template)
      const weekday = between(Math.trunc(number(first(entry, 'weekday'))) || index + 1, 1, 7)
      return own ? { weekday, template: own } : []
    })
    .slice(0, 7)
}

/** Only a text after each break needs to know when the breaks are. */
export function needsTimetable(plan: unknown): boolean {
  const { strategy, recommendationMode } = fields(plan)
  return strategy === 'recommended' && recommendationMode === 'break'
}

/** The rules that play a plan, and what it comes to in a few words. */
export function buildConfiguredDailySafetyRules(
  given: unknown,
  courseRows: readonly unknown[],
  schoolRows: readonly unknown[],
): { configuration: DailySafetyPresetConfiguration; summary: string; rules: PresetRule[]; usedFallback: boolean } {
  const configuration = normalizeDailySafetyPresetConfiguration(given)
  const { rules, summary } = arrange(configuration, courseRows, schoolRows)
  return { configuration, summary, rules, usedFallback: rules.some(({ presetFallback }) => presetFallback) }
}

function arrange(
  plan: DailySafetyPresetConfiguration,
  courseRows: readonly unknown[],
  schoolRows: readonly unknown[],
): { rules: PresetRule[]; summary: string } {
  const { strategy, fixedTemplate, selectedTemplates, pool } = plan
  const daily = (contentPool: ContentPoolEntry[]) => [
    dailySafetyPresetRule(plan, contentPool[0] ?? fixedTemplate, { ruleKey: `daily-safety-${strategy}`, contentPool }),
  ]
  if (strategy === 'selected') return { rules: daily(selectedTemplates), summary: `${selectedTemplates.length}条自选` }
  if (strategy === 'random') return { rules: daily(pool), summary: `${pool.length}条随机` }
  if (strategy === 'fixed') return { rules: daily([]), summary: '指定内容' }
  if (needsTimetable(plan)) {
    const rules = breakRules(plan, courseRows, schoolRows)
    return { rules, summary: `${rules.length}个课间` }
  }
  const rules = plan.weekdayPlan.map(({ weekday, template }) =>
    dailySafetyPresetRule(plan, template, { ruleKey: `daily-safety-weekday-${weekday}`, weekdays: [weekday] }),
  )
  return { rules, summary: `${rules.length}天推荐` }
}

function breakRules(plan: DailySafetyPresetConfiguration, courseRows: readonly unknown[], schoolRows: readonly unknown[]): PresetRule[] {
  const periods = lessonTimes(schoolRows)
  const taught = taughtSlots(periods, courseRows)
  const lessons = periods.filter((period) => !isReading(period))
  const known = lessons
    .filter(({ end }, index) => {
      const pause = (lessons[index + 1]?.start ?? Number.NaN) - end
      return pause >= 0 && pause <= 60
    })
    .map(({ name, end }) => ({ end, weekdays: weekdaysOf(taught.filter(({ period }) => period.name === name)).sort() }))
  const breaks = filledOr(
    known,
    USUAL_BREAKS.map((time) => ({ end: minutes(time) ?? 0, weekdays: [] })),
  )
  return breaks.map(({ end, weekdays }, index) => ({
    ...dailySafetyPresetRule(plan, plan.breakSequence[index % plan.breakSequence.length] ?? plan.fixedTemplate, {
      ruleKey: `daily-safety-break-${index + 1}`,
      scheduleTime: clockOf(Math.min(end + plan.breakOffsetMinutes, 24 * 60 - 1)),
      weekdays: filledOr(weekdays, SCHOOL_DAYS),
    }),
    ...(!known.length && { presetFallback: true }),
  }))
}

/** Without weekdays it plays every day. */
function dailySafetyPresetRule(
  plan: DailySafetyPresetConfiguration,
  { key, title, content, category, categoryLabel }: ContentPoolEntry,
  own: Pick<PresetRule, 'ruleKey'> & Partial<PresetRule>,
): PresetRule {
  const { strategy, recommendationMode, scheduleTime, displayMode, enableTts, voiceType, popupDuration } = plan
  return {
    title,
    content,
    templateKey: key,
    safetyCategory: category,
    safetyCategoryLabel: categoryLabel,
    scheduleType: own.weekdays ? 'weekly' : 'daily',
    scheduleTime,
    weekdays: [],
    displayMode,
    enableTts,
    voiceType,
    popupDuration,
    repeatCount: 1,
    repeatIntervalSec: 3,
    contentStrategy: strategy,
    contentPool: [],
    // By this the display knows how to show it over the whole screen.
    metadata: { source: 'daily_safety', moduleName: 'daily-safety', recommendationMode, priority: 'low' },
    ...own,
  }
}
