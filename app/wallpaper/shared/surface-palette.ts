import { colour, opacity } from '../../display-settings/shared/colours'

/** The colours that can be read on a surface. */
export type SurfacePalette = {
  surface: string
  light: boolean
  text: string
  muted: string
  accent: string
  safety: string
  rule: string
}

const ON_LIGHT = { text: '#16241f', muted: '#43564f', accent: '#0a5b47', safety: '#137648', rule: 'rgba(22, 36, 31, .2)' }
const ON_DARK = { text: '#f1f7f3', muted: '#bdd3c9', accent: '#c6eddc', safety: '#66e6a1', rule: 'rgba(185, 216, 200, .22)' }

/** What shines through the surface, `behind`, counts as much as can be seen of it. */
export function surfacePalette(background: unknown, alpha: unknown = 90, behind: unknown = background): SurfacePalette {
  const own = channelsOf(background)
  const share = opacity(alpha) / 100
  const under = channelsOf(behind)
  const [red = 0, green = 0, blue = 0] = own.map((part, index) => share * part + (1 - share) * (under[index] ?? part))
  const light = 0.2126 * red + 0.7152 * green + 0.0722 * blue >= 155
  return { surface: `rgba(${own.join(', ')}, ${share})`, light, ...(light ? ON_LIGHT : ON_DARK) }
}

function channelsOf(value: unknown): number[] {
  const all = Number.parseInt(colour(value).slice(1), 16)
  return [all >> 16, (all >> 8) & 255, all & 255]
}
