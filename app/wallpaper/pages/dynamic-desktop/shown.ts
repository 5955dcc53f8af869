import { type DynamicDesktopSettings, normalizeSettings } from '../../../display-settings/shared/desktop-settings'
import { type DynamicDesktopLayout, desktopLayout } from '../../shared/desktop-layout'
import type { DynamicDesktopSnapshot } from '../../shared/snapshot'

/** What the page shows now. The runtime alone writes it; everything else reads it. */
export const shown: {
  snapshot?: DynamicDesktopSnapshot
  settings: DynamicDesktopSettings
  /** Which modules there are, and what the empty ones say. */
  layout: DynamicDesktopLayout
  /** A lesson may leave only the question, or nothing. */
  display: 'full' | 'question' | 'hidden'
} = { settings: normalizeSettings(), layout: desktopLayout({}), display: 'full' }

export const isCustom = () => shown.settings.layoutMode === 'custom'
