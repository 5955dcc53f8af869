import type { DynamicDesktopSettings } from '../../shared/desktop-settings'
import type { DesktopBackground } from '../../shared/snapshot'

const SIZES: Readonly<Record<number, string>> = { 0: 'auto', 1: 'auto', 2: '100% 100%', 3: 'contain' }

let request = 0

/** Themes have their own pictures in the style sheet; `system` shows the one that Windows itself has there. */
export async function showBackground(theme: DynamicDesktopSettings['theme'], read?: () => Promise<DesktopBackground>): Promise<void> {
  const ticket = ++request
  const { style } = document.body
  for (const part of ['image', 'color', 'size', 'repeat', 'position']) style.removeProperty(`background-${part}`)
  if (theme !== 'system' || !read) return
  const background = await read().catch(() => undefined)
  if (ticket !== request || !background) return
  const { image, color, position = 4 } = background
  style.backgroundSize = SIZES[position] ?? 'cover'
  style.backgroundRepeat = position === 1 ? 'repeat' : 'no-repeat'
  style.backgroundPosition = 'center'
  if (color) style.backgroundColor = color
  if (image) style.backgroundImage = `url("${image}")`
}
