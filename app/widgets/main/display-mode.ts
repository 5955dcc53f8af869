import type { Settings } from '../../desktop/main/settings'
import { isFields } from '../../desktop/shared/read'
import type { Setting } from '../../desktop/shared/setting'
import { type FloatingDisplayMode, type FloatingWidgetSettings, normalizeDisplayMode, widgetSettings } from '../shared/floating-display'

/**
 * When one floating widget shows. Stored twice: as its mode and as the plain switch of earlier versions,
 * which decides only where no valid mode is stored.
 */
export function createDisplayMode({
  settings,
  mode: stored,
  enabled,
}: {
  settings: Pick<Settings, 'get' | 'set'>
  mode: Setting<FloatingDisplayMode | undefined>
  enabled: Setting<boolean>
}) {
  const read = (): FloatingDisplayMode => settings.get(stored) ?? (settings.get(enabled) ? 'always' : 'never')

  /** The mode that a page's choice stands for. */
  function chosen(choice: unknown): FloatingDisplayMode {
    if (choice === false) return 'never'
    // The settings centre sends only what was edited.
    if (isFields(choice) && choice.displayMode === undefined) return read()
    if (choice !== true) return normalizeDisplayMode(isFields(choice) ? choice.displayMode : undefined)
    const current = read()
    return current === 'never' ? 'always' : current
  }

  return {
    read: (): FloatingWidgetSettings => widgetSettings(read()),
    save(choice: unknown): void {
      const mode = chosen(choice)
      settings.set(stored, mode)
      settings.set(enabled, mode !== 'never')
    },
  }
}
