// What stands in a text with markup: elements, each from one tag to another, and words with entities such as `&lt;`.

/** The begin or the end of an element. */
export interface Tag {
  /** In lower case. */
  name: string
  /**
   * Stays false for a tag closed in itself, such as `<mi/>`; `texOf` has to look at the end of
   * `source` for that.
   */
  isEnd: boolean
  source: string
}

/** Words as they were written, or a tag. */
export type Part = string | Tag

/**
 * Reads an attribute out of the tag's source, in double quotes, single quotes or none. The first
 * of that name counts, and `wanted` has to be in lower case. Quoted values are passed over whole,
 * so `alt="src=x"` yields no `src`. As entities are decoded here, `tidyMarkup` escapes the result
 * again before writing it.
 */
export function attributeOf({ source }: Tag, wanted: string): string {
  for (const [, name, double, single, bare] of source.matchAll(/([^\s"'<>/=]+)\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'<>]*))/g))
    if (name?.toLowerCase() === wanted) return decodeEntities(double ?? single ?? bare ?? '').trim()
  return ''
}

/** What changes the meaning of a text: raised, lowered or underlined. */
export type Mark = 'sup' | 'sub' | 'u'

export function markOf(part: Tag): Mark | undefined {
  const { name, source } = part
  if (name === 'sup' || name === 'sub' || name === 'u') return name
  // In a cell, `vertical-align` places the content and lowers no words.
  if (name === 'td' || name === 'th' || !/style/i.test(source)) return undefined
  const style = attributeOf(part, 'style').toLowerCase()
  const [, raised] = /vertical-align\s*:\s*(super|sub)\b/.exec(style) ?? []
  if (raised) return raised === 'super' ? 'sup' : 'sub'
  return /text-decoration[\w-]*\s*:[^;:]*underline/.test(style) ? 'u' : undefined
}

/**
 * Names are kept in their own case, since `prime` and `Prime` are different signs.
 */
const ENTITIES = new Map<string, string>()
const inOrder = (from: number, names: string) => {
  for (const [index, name] of names.split(' ').entries()) if (name) ENTITIES.set(name, String.fromCharCode(from + index))
}
inOrder(
  160,
  'nbsp iexcl cent pound curren yen brvbar sect uml copy ordf laquo not shy reg macr deg plusmn sup2 sup3 acute micro para middot cedil sup1 ordm raquo frac14 frac12 frac34 iquest ' +
    'Agrave Aacute Acirc Atilde Auml Aring AElig Ccedil Egrave Eacute Ecirc Euml Igrave Iacute Icirc Iuml ETH Ntilde Ograve Oacute Ocirc Otilde Ouml times Oslash Ugrave Uacute Ucirc Uuml Yacute THORN szlig ' +
    'agrave aacute acirc atilde auml aring aelig ccedil egrave eacute ecirc euml igrave iacute icirc iuml eth ntilde ograve oacute ocirc otilde ouml divide oslash ugrave uacute ucirc uuml yacute thorn yuml',
)
// The second space behind `Rho` leaves an empty name that holds a place: `Rho` gets 929, 930 is
// skipped, and `Sigma` gets 931.
inOrder(913, 'Alpha Beta Gamma Delta Epsilon Zeta Eta Theta Iota Kappa Lambda Mu Nu Xi Omicron Pi Rho  Sigma Tau Upsilon Phi Chi Psi Omega')
inOrder(
  945,
  'alpha beta gamma delta epsilon zeta eta theta iota kappa lambda mu nu xi omicron pi rho sigmaf sigma tau upsilon phi chi psi omega',
)
for (const [, name = '', sign = ''] of (
  'amp& lt< gt> quot" apos\' ndash– mdash— lsquo‘ rsquo’ sbquo‚ ldquo“ rdquo” bdquo„ lsaquo‹ rsaquo› bull• hellip… permil‰ prime′ Prime″ euro€ trade™ ' +
  'larr← uarr↑ rarr→ darr↓ harr↔ lArr⇐ uArr⇑ rArr⇒ dArr⇓ hArr⇔ forall∀ part∂ exist∃ empty∅ nabla∇ isin∈ notin∉ ni∋ prod∏ sum∑ minus− lowast∗ radic√ prop∝ infin∞ ' +
  'ang∠ and∧ or∨ cap∩ cup∪ int∫ there4∴ because∵ becaus∵ sim∼ cong≅ asymp≈ ne≠ equiv≡ le≤ ge≥ sub⊂ sup⊃ nsub⊄ sube⊆ supe⊇ oplus⊕ otimes⊗ perp⊥ parallel∥ par∥ sdot⋅ loz◊ spades♠ clubs♣ hearts♥ diams♦'
).matchAll(/([a-z0-9]+)([^a-z0-9])(?: |$)/gi))
  ENTITIES.set(name, sign)
// Has to follow the lists above, because it replaces the `nbsp` set there.
for (const blank of ['nbsp', 'ensp', 'emsp', 'thinsp']) ENTITIES.set(blank, ' ')
for (const nothing of ['shy', 'zwnj', 'zwj']) ENTITIES.set(nothing, '')

/**
 * Decodes once only: `&amp;lt;` becomes `&lt;` and not `<`. A name that isn't known stays as
 * written.
 */
export function decodeEntities(text: string): string {
  if (!text.includes('&')) return text
  return text.replace(/&(?:([a-z][a-z0-9]*)|#(?:(\d+)|x([\da-f]+)));/gi, (whole, name?: string, decimal?: string, hex?: string) => {
    if (name) return ENTITIES.get(name) ?? whole
    const point = decimal ? Number(decimal) : Number.parseInt(hex ?? '', 16)
    // `String.fromCodePoint` throws above 0x10ffff, so such numbers, and 0, are dropped.
    return point >= 1 && point <= 0x10ffff ? String.fromCodePoint(point) : ''
  })
}
