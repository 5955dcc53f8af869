import type { CustomModuleItem } from '../shared/custom-layout'
import type { DynamicDesktopSettings } from '../shared/desktop-settings'
import { surfacePalette } from '../shared/surface-palette'

// How the wallpaper looks by its settings, for the wallpaper itself and for the settings' previews of it; goes with
// wallpaper-look.css.

type Look = Pick<
  DynamicDesktopSettings,
  'theme' | 'backgroundMode' | 'backgroundColor' | 'backgroundOpacity' | 'textColorMode' | 'textColor'
>

/** Gives a desktop of the class `wallpaper-look` its theme, and the cards on it their colours. */
export function showLook(desktop: HTMLElement, settings: Look): void {
  const { theme, backgroundMode, backgroundColor, backgroundOpacity, textColorMode, textColor } = settings
  const chosen = backgroundMode === 'custom' ? surfacePalette(backgroundColor, backgroundOpacity) : undefined
  const ink = textColorMode === 'custom' ? textColor : undefined
  desktop.dataset.theme = theme
  desktop.dataset.surface = backgroundMode
  desktop.toggleAttribute('data-light-surface', chosen?.light === true)
  desktop.toggleAttribute('data-dark-ink', ink !== undefined && !surfacePalette(ink).light)

  const colours = {
    '--surface': chosen?.surface,
    '--surface-text': ink ?? chosen?.text,
    '--surface-muted': ink ?? chosen?.muted,
    '--surface-accent': ink ?? chosen?.accent,
    '--surface-safety': ink ?? chosen?.safety,
    '--surface-rule': chosen?.rule,
  }
  // What nobody chose is the theme's.
  for (const [name, colour] of Object.entries(colours)) desktop.style.setProperty(name, colour ?? null)
}

/** Puts a module's card where the teacher wants it on a `.wallpaper-canvas`. `desktop` is the size of the whole screen. */
export function placeOnCanvas(card: HTMLElement, { x, y, w, h }: CustomModuleItem, desktop: { width: number; height: number }): void {
  const percent = (fraction: number) => `${fraction * 100}%`
  card.style.left = percent(x)
  card.style.top = percent(y)
  card.style.width = percent(w)
  card.style.height = percent(h)
  card.dataset.orientation = w * desktop.width > 2 * h * desktop.height ? 'horizontal' : 'vertical'
}
