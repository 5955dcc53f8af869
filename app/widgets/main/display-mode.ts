import type { Settings } from '../../desktop/main/settings'
import { isFields } from '../../desktop/shared/read'
import { type FloatingDisplayMode, type FloatingWidgetSettings, normalizeDisplayMode, widgetSettings } from '../shared/floating-display'

/**
 * When one floating widget shows. Stored twice: as its mode and as the plain switch of earlier versions,
 * which decides only where no valid mode is stored.
 */
export function createDisplayMode({ settings, modeKey, switchKey }: { settings: Settings; modeKey: string; switchKey: string }) {
  /** `always` when it cannot be read. */
  function read(): FloatingDisplayMode {
    try {
      const mode = settings.getSync(modeKey)
      if (mode === 'always' || mode === 'break' || mode === 'never') return mode
      return settings.getSync(switchKey) === false ? 'never' : 'always'
    } catch (error) {
      console.error('[widgets]', error)
      return 'always'
    }
  }

  /** The mode that a page's choice stands for. */
  function chosen(choice: unknown): FloatingDisplayMode {
    if (choice === false) return 'never'
    if (choice !== true) return normalizeDisplayMode(isFields(choice) ? choice.displayMode : undefined)
    const current = read()
    return current === 'never' ? 'always' : current
  }

  return {
    read: (): FloatingWidgetSettings => widgetSettings(read()),
    save(choice: unknown): void {
      const mode = chosen(choice)
      settings.setSync(modeKey, mode)
      settings.setSync(switchKey, mode !== 'never')
    },
  }
}
