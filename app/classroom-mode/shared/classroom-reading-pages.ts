/** A text in pages of so many lines and characters. Each character stands on one of them, empty lines too. */
export function readingPages(text: string, columns = 22, lines = 3): string[] {
  const pieces = text.split('\n').flatMap((line) => {
    const characters = [...line]
    const count = Math.max(1, Math.ceil(characters.length / columns))
    return Array.from({ length: count }, (_, index) => characters.slice(index * columns, (index + 1) * columns).join(''))
  })
  const pages = Math.ceil(pieces.length / lines)
  return Array.from({ length: pages }, (_, index) => pieces.slice(index * lines, (index + 1) * lines).join('\n'))
}
