import { fields, list, text, word } from '../../desktop/shared/read'
import { type DynamicDesktopSettings, normalizeSettings } from './desktop-settings'

/**
 * The display settings: all that the classroom's screen shows by itself, of which the welcome page's quotes are only a part.
 * Type, stored key and channels are named after the quotes, which came first, and schools' PCs have them under that name.
 * Fields that this version does not know are kept.
 */
export type WelcomeQuoteSettings = {
  quoteSourceMode: 'preset' | 'custom'
  quoteLanguage: 'auto' | 'zh' | 'en' | 'mixed'
  quoteGradeMode: 'auto' | 'primary' | 'middle' | 'high'
  /** The class's own quotes: each a text, or a record with `text`, `source` and `tags`. */
  customQuotes: readonly unknown[]
  quoteRotationMode: 'daily' | 'random'
  safetyTipSourceMode: 'preset' | 'custom'
  safetyTipMode: 'mixed' | 'safety' | 'learning_health'
  customSafetyTips: readonly unknown[]
  /** The main window comes up in breaks and steps back for lessons. */
  welcomeAutoSwitchEnabled: boolean
  welcomeDisplayMode: 'break_only' | 'always'
  welcomeNoScheduleMode: 'minimize' | 'show'
  /** Class information on a wallpaper behind the desktop icons. */
  welcomeWallpaperMode: boolean
  dynamicDesktop: DynamicDesktopSettings
  /** Always the opposite of `mainWindowManualExpandOnly`. */
  showWelcomeOnStartup: boolean
  /** The main window opens only when somebody asks for it. */
  mainWindowManualExpandOnly: boolean
  enableCourseDisplay: boolean
  courseDisplayAutoExpand: boolean
  /** Where the weather is looked up. */
  locationMode: 'auto' | 'manual'
  manualLocationName: string
  manualLatitude: string
  manualLongitude: string
}

/** Whatever is stored or sent, as a whole record: a field that cannot be right counts as not set. */
export function normalizeWelcomeQuoteSettings(raw?: unknown): WelcomeQuoteSettings {
  const given = fields(raw)
  const manualOnly = given.mainWindowManualExpandOnly !== false
  return {
    ...given,
    quoteSourceMode: word(given.quoteSourceMode, 'preset', 'custom'),
    quoteLanguage: word(given.quoteLanguage, 'auto', 'zh', 'en', 'mixed'),
    quoteGradeMode: word(given.quoteGradeMode, 'auto', 'primary', 'middle', 'high'),
    customQuotes: list(given.customQuotes),
    quoteRotationMode: word(given.quoteRotationMode, 'daily', 'random'),
    safetyTipSourceMode: word(given.safetyTipSourceMode, 'preset', 'custom'),
    safetyTipMode: word(given.safetyTipMode, 'mixed', 'safety', 'learning_health'),
    customSafetyTips: list(given.customSafetyTips),
    welcomeAutoSwitchEnabled: given.welcomeAutoSwitchEnabled !== false,
    welcomeDisplayMode: word(given.welcomeDisplayMode, 'break_only', 'always'),
    welcomeNoScheduleMode: word(given.welcomeNoScheduleMode, 'minimize', 'show'),
    welcomeWallpaperMode: given.welcomeWallpaperMode !== false,
    dynamicDesktop: normalizeSettings(given.dynamicDesktop),
    showWelcomeOnStartup: !manualOnly,
    mainWindowManualExpandOnly: manualOnly,
    enableCourseDisplay: given.enableCourseDisplay === true,
    courseDisplayAutoExpand: given.courseDisplayAutoExpand !== false,
    locationMode: word(given.locationMode, 'auto', 'manual'),
    manualLocationName: text(given.manualLocationName),
    manualLatitude: text(given.manualLatitude),
    manualLongitude: text(given.manualLongitude),
  }
}

/** The fields of the record in what a page has sent. */
export function displaySettingsFields(sent: unknown): Partial<WelcomeQuoteSettings> {
  const known = Object.keys(normalizeWelcomeQuoteSettings())
  return Object.fromEntries(Object.entries(fields(sent)).filter(([field]) => known.includes(field)))
}
