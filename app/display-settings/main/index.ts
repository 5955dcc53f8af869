import type { Core } from '../../desktop/main/core'
import { createEvents } from '../../desktop/main/events'
import { fields } from '../../desktop/shared/read'
import { courseDisplayEnabled, wallpaperModeEnabled } from '../../desktop/shared/settings'
import { normalizeWelcomeQuoteSettings, type WelcomeQuoteSettings } from '../shared/display-settings'

/** The fields that older versions read and write under a separate key, whose value counts more than the record's. */
const MIRRORS = {
  welcomeWallpaperMode: wallpaperModeEnabled.key,
  mainWindowManualExpandOnly: 'mainWindowManualExpandOnlyEnabled',
  courseDisplayAutoExpand: 'courseDisplayAutoExpand',
  enableCourseDisplay: courseDisplayEnabled.key,
}

/** The moments of the display settings that features join. */
export type DisplaySettingsEvents = {
  changed: (now: WelcomeQuoteSettings, before: WelcomeQuoteSettings) => void
}

/** Keeps the display settings, under the key `welcomeQuoteSettings`. Every page hears of each change that is stored. */
export function createDisplaySettings({ settings, announcer }: Pick<Core, 'settings' | 'announcer'>) {
  const events = createEvents<DisplaySettingsEvents>('display-settings')

  function read(): WelcomeQuoteSettings {
    const stored = { ...fields(settings.getSync('welcomeQuoteSettings')), enableCourseDisplay: false }
    const mirrored = Object.entries(MIRRORS).map(([field, key]) => [field, settings.getSync(key)] as const)
    return normalizeWelcomeQuoteSettings({ ...stored, ...Object.fromEntries(mirrored.filter(([, value]) => typeof value === 'boolean')) })
  }

  return {
    on: events.on,
    /** The defaults when reading fails: nothing on the screen may depend on a damaged disk. */
    getWelcomeQuoteSettingsSync(): WelcomeQuoteSettings {
      try {
        return read()
      } catch (error) {
        console.error('[display-settings]', error)
        return normalizeWelcomeQuoteSettings()
      }
    },
    /** Stores what is different; the rest stays as it is. Throws when the disk refuses. */
    persistWelcomeQuoteSettingsSync(changes: Partial<WelcomeQuoteSettings>): WelcomeQuoteSettings {
      // Throws while the store cannot be read: what was last known of it must not replace what it holds.
      settings.hasSync('welcomeQuoteSettings')
      const before = read()
      const next = normalizeWelcomeQuoteSettings({ ...before, ...changes })
      settings.setSync('welcomeQuoteSettings', next)
      for (const [field, key] of Object.entries(MIRRORS)) settings.setSync(key, next[field as keyof typeof MIRRORS])
      const startup = settings.getSync('desktopStartup')
      if (startup !== undefined && fields(startup).startMinimized !== next.mainWindowManualExpandOnly)
        settings.setSync('desktopStartup.startMinimized', next.mainWindowManualExpandOnly)
      events.tell('changed', next, before)
      announcer.pushToEveryWindow('welcome-quote-settings-updated', next)
      return next
    },
  }
}
export type DisplaySettings = ReturnType<typeof createDisplaySettings>
