import { fields } from '../../desktop/shared/read'

/** How large the client's texts are, in pixels, and whether the random call is heard. */
export type DisplayPreferences = DisplayFontSizes & { randomCallSound: boolean }

export type DisplayFontSizes = { popupFontSize: number; fullscreenFontSize: number; uiFontSize: number }

export const DISPLAY_FONT_DEFAULTS: Readonly<DisplayFontSizes> = { popupFontSize: 39, fullscreenFontSize: 88, uiFontSize: 14 }

export function normalizeDisplayPreferences(stored: unknown): DisplayPreferences {
  const given = fields(stored)
  const size = (name: keyof DisplayFontSizes, smallest: number, largest: number) => {
    const pixels = Number(given[name])
    return Number.isInteger(pixels) && pixels >= smallest && pixels <= largest ? pixels : DISPLAY_FONT_DEFAULTS[name]
  }
  return {
    popupFontSize: size('popupFontSize', 16, 160),
    fullscreenFontSize: size('fullscreenFontSize', 16, 160),
    uiFontSize: size('uiFontSize', 12, 24),
    randomCallSound: given.randomCallSound !== false,
  }
}
