import { nameWidth } from './name-width'

/** Between letters of one word a line does not end, unless there is no other place. */
const LETTER = /[\p{Script=Latin}\p{Script=Cyrillic}\d]/u

/** Parts a text into two lines whose longer one is as short as can be. */
export function twoLines(text: string): [first: string, second: string] {
  const characters = [...text]
  const places = characters.slice(1).map((_, index) => index + 1)
  const joints = places.filter((place) => !(LETTER.test(characters[place - 1] ?? '') && LETTER.test(characters[place] ?? '')))
  const parted = (joints.length ? joints : places).map((place): [string, string] => [
    characters.slice(0, place).join('').trim(),
    characters.slice(place).join('').trim(),
  ])
  const longer = (lines: readonly string[]) => Math.max(...lines.map(nameWidth))
  return parted.reduce((best, lines) => (longer(lines) < longer(best) ? lines : best), parted[0] ?? [text, ''])
}
