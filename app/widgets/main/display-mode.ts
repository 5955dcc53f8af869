import type { Settings } from '../../desktop/main/settings'
import { isFields } from '../../desktop/shared/read'
import { type FloatingDisplayMode, normalizeDisplayMode, widgetSettings } from '../shared/floating-display'

/**
 * When one floating widget shows. Stored twice: as its mode and as the plain switch of earlier versions,
 * which decides only where no valid mode is stored.
 */
export function createDisplayMode({ settings, modeKey, switchKey }: { settings: Settings; modeKey: string; switchKey: string }) {
  function read(): FloatingDisplayMode {
    const mode = settings.getSync(modeKey)
    if (mode === 'always' || mode === 'break' || mode === 'never') return mode
    return settings.getSync(switchKey) === false ? 'never' : 'always'
  }

  return {
    /** `always` when it cannot be read. */
    read(): FloatingDisplayMode {
      try {
        return read()
      } catch (error) {
        console.error('[widgets]', error)
        return 'always'
      }
    },
    write(mode: FloatingDisplayMode) {
      settings.setSync(modeKey, mode)
      settings.setSync(switchKey, mode !== 'never')
    },
    payload() {
      return widgetSettings(this.read())
    },
    /** The mode that a page's choice stands for. */
    chosen(choice: unknown): FloatingDisplayMode {
      if (choice === false) return 'never'
      if (choice === true) {
        const current = this.read()
        return current === 'never' ? 'always' : current
      }
      return normalizeDisplayMode(isFields(choice) ? choice.displayMode : undefined)
    },
  }
}
