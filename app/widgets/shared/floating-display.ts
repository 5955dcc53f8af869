/** When a floating widget is on the desktop: all day, only between lessons, or not at all. */
export type FloatingDisplayMode = 'always' | 'break' | 'never'

export type FloatingWidgetSettings = { enabled: boolean; displayMode: FloatingDisplayMode }

/** Anything unknown shows the widget: a widget too many is seen and switched off, a missing one is not noticed. */
export function normalizeDisplayMode(mode: unknown): FloatingDisplayMode {
  return mode === 'break' || mode === 'never' ? mode : 'always'
}

export function widgetSettings(displayMode: FloatingDisplayMode): FloatingWidgetSettings {
  return { enabled: displayMode !== 'never', displayMode }
}
