import type { CustomModuleItem } from '../../display-settings/shared/custom-layout'
import type { DynamicDesktopSettings } from '../../display-settings/shared/desktop-settings'
import { surfacePalette } from '../shared/surface-palette'

// How the wallpaper looks by its settings, for the wallpaper itself and for the settings' previews of it; goes with
// wallpaper-look.css.

type Look = Pick<
  DynamicDesktopSettings,
  'theme' | 'backgroundMode' | 'backgroundColor' | 'backgroundOpacity' | 'textColorMode' | 'textColor'
>

/** The mean colour of what each theme shows behind the cards. */
const BEHIND: Readonly<Record<Look['theme'], string>> = {
  system: '#1b4a3c',
  windows10: '#306691',
  bloom: '#80b1e9',
  windows8: '#a8c791',
  windows7: '#4b98c8',
  blackboard: '#203d36',
}
/** With less of a surface, words stand on the picture itself, which is light in one place and dark in another. */
const LEAST_SURFACE = 50

/** Gives a desktop of the class `wallpaper-look` its theme, and the cards on it their colours. `picture` is the colour of the PC's own wallpaper. */
export function showLook(desktop: HTMLElement, settings: Look, picture?: string): void {
  const { theme, backgroundMode, backgroundColor, backgroundOpacity, textColorMode, textColor } = settings
  const behind = (theme === 'system' && picture) || BEHIND[theme]
  const chosen = backgroundMode === 'custom' ? surfacePalette(backgroundColor, backgroundOpacity, behind) : undefined
  const isFaint = chosen !== undefined && backgroundOpacity < LEAST_SURFACE
  const ink = textColorMode === 'custom' ? textColor : undefined
  desktop.dataset.theme = theme
  desktop.dataset.surface = backgroundMode
  desktop.toggleAttribute('data-faint', isFaint)
  desktop.toggleAttribute('data-dark-ink', ink === undefined ? chosen?.light === true : !surfacePalette(ink).light)

  const colours = {
    '--surface': chosen?.surface,
    '--surface-text': ink ?? chosen?.text,
    '--surface-muted': ink ?? (isFaint ? chosen.text : chosen?.muted),
    '--surface-accent': ink ?? chosen?.accent,
    '--surface-safety': ink ?? chosen?.safety,
    '--surface-rule': chosen?.rule,
  }
  // A colour that nobody chose is the theme's.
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
