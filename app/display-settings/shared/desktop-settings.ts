import { validDate } from '../../desktop/shared/china-time'
import { between, type Fields, fields, number, word } from '../../desktop/shared/read'
import { type DynamicDesktopBigText, normalizeBigText } from './big-text'
import { colour, opacity } from './colours'
import { type DynamicDesktopCustomLayout, normalizeCustomLayout } from './custom-layout'
import { MODULES, type ModuleId, PAGED_MODULES, type PagedModuleId, SIDE_MODULES, type SideModuleId } from './desktop-modules'

export type PageMode = 'auto' | 'single'

type Range = { usual: number; least: number; most: number }

/** How long a broadcast stands among the notices. */
export const RETENTION_MINUTES = { usual: 60, least: 1, most: 7 * 24 * 60 } satisfies Range
/** How long a page of notices or names stands before the next one comes. */
export const PAGE_SECONDS = { usual: 180, least: 10, most: 300 } satisfies Range
/** How many pupils a ranking shows. */
export const RANKING_LIMIT = { least: 1, most: 100 }

/** How the class wants its wallpaper. */
export type DynamicDesktopSettings = {
  /** `system` leaves the PC's own wallpaper behind the modules. */
  theme: 'system' | 'windows10' | 'bloom' | 'windows8' | 'windows7' | 'blackboard'
  backgroundMode: 'default' | 'custom' | 'none'
  backgroundColor: string
  backgroundOpacity: number
  textColorMode: 'auto' | 'custom'
  textColor: string
  fontScalePercent: number
  bigText: DynamicDesktopBigText
  layoutVersion: 2
  layoutMode: 'automatic' | 'custom'
  /** Only what somebody chose; `pageMode` tells what holds. */
  pageModes: Partial<Record<PagedModuleId, PageMode>>
  customLayout: DynamicDesktopCustomLayout
  /** Percent of the screen's width left to the desktop icons. */
  iconGutter: number
  /** The first day of the term's first week; empty: worked out from the date. */
  academicWeekStartDate: string
  /** 0 = Sunday, 1 = Monday. */
  academicWeekStartsOn: 0 | 1
  schoolStage: 'secondary' | 'primary'
  displayMode: 'always' | 'break_only'
  moduleDisplayMode: 'data_only' | 'selected'
  noticeLimit: 3 | 5
  noticeRetentionMode: 'default' | 'custom'
  noticeRetentionMinutes: number
  noticePageMode: 'auto' | 'custom'
  noticePageSeconds: number
  missingHomeworkPageMode: 'auto' | 'custom'
  missingHomeworkPageSeconds: number
  rankingLimit: number
  schoolRankingLimit: number
  seatViewMode: 'teacher' | 'class'
  seatViewModeVersion: 1
  rotationSeconds: 120 | 180
  sideModules: SideModuleId[]
  safetyIntervalSeconds: 120
  modules: Record<ModuleId, boolean>
}

/** Stored settings of any age in today's form. Whoever writes or reads them passes them through here. */
export function normalizeSettings(raw?: unknown): DynamicDesktopSettings {
  const stored = fields(raw)
  const modules = fields(stored.modules)
  return {
    theme: word(stored.theme, 'system', 'windows10', 'bloom', 'windows8', 'windows7', 'blackboard'),
    backgroundMode: word(stored.backgroundMode, 'default', 'custom', 'none'),
    backgroundColor: colour(stored.backgroundColor),
    backgroundOpacity: opacity(stored.backgroundOpacity),
    textColorMode: word(stored.textColorMode, 'auto', 'custom'),
    textColor: colour(stored.textColor),
    fontScalePercent: fontScale(stored.fontScalePercent),
    bigText: normalizeBigText(stored.bigText),
    layoutVersion: 2,
    layoutMode: word(stored.layoutMode, 'automatic', 'custom'),
    pageModes: pageModes(stored.pageModes),
    customLayout: normalizeCustomLayout(stored.customLayout),
    iconGutter: iconGutter(stored),
    academicWeekStartDate: validDate(stored.academicWeekStartDate) ? stored.academicWeekStartDate : '',
    academicWeekStartsOn: number(stored.academicWeekStartsOn) === 1 ? 1 : 0,
    schoolStage: word(stored.schoolStage, 'secondary', 'primary'),
    displayMode: word(stored.displayMode, 'always', 'break_only'),
    moduleDisplayMode: word(stored.moduleDisplayMode, 'data_only', 'selected'),
    noticeLimit: number(stored.noticeLimit) === 3 ? 3 : 5,
    ...noticeRetention(stored),
    noticePageMode: word(stored.noticePageMode, 'auto', 'custom'),
    noticePageSeconds: whole(stored.noticePageSeconds, PAGE_SECONDS),
    missingHomeworkPageMode: word(stored.missingHomeworkPageMode, 'auto', 'custom'),
    missingHomeworkPageSeconds: whole(stored.missingHomeworkPageSeconds, PAGE_SECONDS),
    rankingLimit: whole(stored.rankingLimit, { ...RANKING_LIMIT, usual: 5 }),
    schoolRankingLimit: whole(stored.schoolRankingLimit, { ...RANKING_LIMIT, usual: 10 }),
    // Before `seatViewModeVersion` 1 the large view was nobody's choice.
    seatViewMode: stored.seatViewModeVersion === 1 && stored.seatViewMode === 'class' ? 'class' : 'teacher',
    seatViewModeVersion: 1,
    rotationSeconds: number(stored.rotationSeconds) === 120 ? 120 : 180,
    sideModules: sideModules(stored.sideModules),
    safetyIntervalSeconds: 120,
    modules: Object.fromEntries(MODULES.map(({ id, enabled }) => [id, typeof modules[id] === 'boolean' ? modules[id] : enabled])) as Record<
      ModuleId,
      boolean
    >,
  }
}

/** Reads only the two settings that are needed for each notice. */
export const noticeRetention = (stored: Fields): Pick<DynamicDesktopSettings, 'noticeRetentionMode' | 'noticeRetentionMinutes'> => ({
  noticeRetentionMode: word(stored.noticeRetentionMode, 'default', 'custom'),
  noticeRetentionMinutes: whole(stored.noticeRetentionMinutes, RETENTION_MINUTES),
})

/** Whether a module turns its pages or fits everything on one. */
export function pageMode(settings: { pageModes?: unknown; layoutMode?: unknown }, id: string): PageMode {
  const chosen = fields(settings.pageModes)[id]
  if (isPageMode(chosen)) return chosen
  return id === 'courses' && settings.layoutMode === 'custom' ? 'single' : 'auto'
}

function pageModes(stored: unknown): Partial<Record<PagedModuleId, PageMode>> {
  const modes = fields(stored)
  return Object.fromEntries(PAGED_MODULES.filter((id) => isPageMode(modes[id])).map((id) => [id, modes[id]]))
}

function isPageMode(value: unknown): value is PageMode {
  return value === 'auto' || value === 'single'
}

function sideModules(stored: unknown): SideModuleId[] {
  if (!Array.isArray(stored)) return ['duty', 'praise', 'checkins', 'reading', 'groups']
  return [...new Set(stored)].filter((id): id is SideModuleId => SIDE_MODULES.includes(id)).slice(0, 5)
}

function fontScale(stored: unknown): number {
  const percent = number(stored)
  return percent >= 80 && percent <= 130 ? Math.round(percent / 5) * 5 : 100
}

/** Widths from before version 2 left the icons too little. */
function iconGutter({ layoutVersion, iconGutter: stored }: Fields): number {
  const percent = layoutVersion === 2 ? number(stored) : Number.NaN
  return Number.isFinite(percent) ? between(percent, 0, 60) : 40
}

function whole(stored: unknown, { usual, least, most }: Range): number {
  return between(Math.trunc(number(stored) || usual), least, most)
}
