/** No line begins with these: one more character has room. */
const CLOSING = '，。、；：！？》」』）”’'

/** A text in pages of so many lines and characters. Each character stands on one of them, empty lines too. */
export function readingPages(text: string, columns = 22, lines = 3): string[] {
  const pieces = text.split('\n').flatMap((line) => {
    const rest = [...line]
    const cut = [rest.splice(0, lengthOf(rest, columns)).join('')]
    while (rest.length) cut.push(rest.splice(0, lengthOf(rest, columns)).join(''))
    return cut
  })
  const pages = Math.ceil(pieces.length / lines)
  return Array.from({ length: pages }, (_, index) => pieces.slice(index * lines, (index + 1) * lines).join('\n'))
}

const lengthOf = (characters: readonly string[], columns: number) => (CLOSING.includes(characters[columns] ?? ' ') ? columns + 1 : columns)
