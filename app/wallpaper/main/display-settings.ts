import type { Settings } from '../../desktop/main/settings'
import { fields } from '../../desktop/shared/read'
import type { WelcomeQuoteSettings } from '../shared/display-settings'

/** The display settings record and the single keys that older readers look at; both always agree. */
export function createDisplaySettings({ settings }: { settings: Settings }) {
  function read(): WelcomeQuoteSettings {
    const stored = fields(settings.getSync('welcomeQuoteSettings'))
    const flag = (key: string, otherwise: unknown) => settings.getSync(key) ?? otherwise
    const manualOnly = flag('mainWindowManualExpandOnlyEnabled', stored.mainWindowManualExpandOnly) !== false
    return {
      ...stored,
      mainWindowManualExpandOnly: manualOnly,
      showWelcomeOnStartup: !manualOnly,
      welcomeWallpaperMode: flag('welcomeWallpaperModeEnabled', stored.welcomeWallpaperMode) !== false,
      enableCourseDisplay: flag('enableCourseDisplay', stored.enableCourseDisplay) === true,
    }
  }

  return {
    /** The defaults when reading fails: nothing on the screen may depend on a damaged disk. */
    getWelcomeQuoteSettingsSync(): WelcomeQuoteSettings {
      try {
        return read()
      } catch (error) {
        console.error('[display-settings]', error)
        return { mainWindowManualExpandOnly: true, showWelcomeOnStartup: false, welcomeWallpaperMode: true, enableCourseDisplay: false }
      }
    },
    persistWelcomeQuoteSettingsSync(changes: Partial<WelcomeQuoteSettings>): WelcomeQuoteSettings {
      const next = { ...read(), ...changes }
      next.showWelcomeOnStartup = !next.mainWindowManualExpandOnly
      settings.setSync('welcomeQuoteSettings', next)
      settings.setSync('mainWindowManualExpandOnlyEnabled', next.mainWindowManualExpandOnly)
      settings.setSync('welcomeWallpaperModeEnabled', next.welcomeWallpaperMode)
      settings.setSync('enableCourseDisplay', next.enableCourseDisplay)
      const startup = settings.getSync('desktopStartup')
      if (startup !== undefined && fields(startup).startMinimized !== next.mainWindowManualExpandOnly)
        settings.setSync('desktopStartup.startMinimized', next.mainWindowManualExpandOnly)
      return next
    },
  }
}
export type DisplaySettings = ReturnType<typeof createDisplaySettings>
