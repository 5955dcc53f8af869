import { ask, follow } from '../../page-kit/channels'
import type { DisplayFontSizes } from '../shared/display-preferences'

/** Keeps `--text-size` at what the class has chosen; resolves when that is known, or cannot be. */
export function followFontSize(name: keyof DisplayFontSizes, scale = 1): Promise<unknown> {
  const sizes = ask('get-display-preferences')
  follow(sizes, 'display-preferences-updated', (now) => {
    document.documentElement.style.setProperty('--text-size', `${now[name] * scale}px`)
  })
  return sizes.catch(() => {})
}
