/** The longest name on Windows, which counts characters. */
const MOST_CHARACTERS = 120
/** The longest name elsewhere: systems take 255 bytes, three for a Chinese character. Room is left for the number of a copy. */
const MOST_BYTES = 240

/** Names that Windows keeps for its devices, whatever their extension. */
const DEVICE = /^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i

/**
 * One file name out of a name that came from outside: it can neither leave its folder nor mean anything but a file. Empty when
 * nothing is left.
 */
export function safeFileName(given: string, platform: string): string {
  // Cut before it is searched: a name of a hundred thousand dots would keep the client busy for seconds.
  const last = (given.split(/[/\\]/).pop() ?? '').slice(-1000)
  // A colon would name a drive or a hidden stream; Windows drops blanks and dots at the end, which could bring ".." back.
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what must not get into a name.
  const plain = last.replace(/[\u0000-\u001f\u007f\u202a-\u202e\u2066-\u2069<>:"|?*]/g, '').replace(/^\s+|[\s.]+$/g, '')
  const name = DEVICE.test(plain) ? `_${plain}` : plain
  const { stem, extension } = splitFileName(name)
  const [longest, lengthOf] = platform === 'win32' ? [MOST_CHARACTERS, ({ length }: string) => length] : [MOST_BYTES, bytesOf]
  let room = [...extension].reduce((left, character) => left - lengthOf(character), longest)
  const kept = [...stem].filter((character) => {
    room -= lengthOf(character)
    return room >= 0
  })
  return kept.join('') + extension
}

/** How many bytes a character takes in UTF-8. */
const bytesOf = (character: string) => 1 + [0x80, 0x800, 0x10000].filter((longer) => (character.codePointAt(0) ?? 0) >= longer).length

/** Whether a file is a picture that pages can show, by its name or path. */
export const isPictureName = (name: string) => /\.(jpe?g|png|gif|webp|bmp)$/i.test(name)

/** Splits a file's name into its stem and its extension, with the dot. A long extension counts as a part of the stem. */
export function splitFileName(name: string): { stem: string; extension: string } {
  const dot = name.lastIndexOf('.')
  const extension = dot > 0 && name.length - dot <= 10 ? name.slice(dot) : ''
  return { stem: name.slice(0, name.length - extension.length), extension }
}

/** The name of the file that lies at an address. */
export function nameInAddress(address: string): string {
  const last =
    address
      .replace(/[?#"].*$/s, '')
      .split('/')
      .pop() ?? ''
  try {
    return decodeURIComponent(last)
  } catch {
    return last
  }
}
