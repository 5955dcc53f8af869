import { ask, listen } from '../../page-kit/channels'
import type { DisplayFontSizes } from '../shared/display-preferences'

/** Keeps `--text-size` at what the class has chosen; resolves when that is known, or cannot be. */
export function followFontSize(name: keyof DisplayFontSizes, scale = 1): Promise<void> {
  const apply = (sizes: DisplayFontSizes) => document.documentElement.style.setProperty('--text-size', `${sizes[name] * scale}px`)
  listen('display-preferences-updated', apply)
  return ask('get-display-preferences').then(apply, (error) => console.warn('[broadcast] The font size could not be read:', error))
}
