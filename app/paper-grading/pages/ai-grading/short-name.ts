import { comparableName } from '../../../class-data/shared/pupils'
import { NAME_DOTS } from '../../../desktop/shared/name-dots'

const DOT = new RegExp(`[${NAME_DOTS}]`)

/** How a long name is cut, the shortest first: 古丽扎尔·艾尼瓦尔 to 古丽扎尔, to 古·艾尼瓦尔, or to 古丽·艾尼瓦尔. */
const CUTS = [(name: string) => name.split(DOT)[0] || name, keepingOf(1), keepingOf(2)]

/** Keeps so many characters of the first part. */
function keepingOf(count: number) {
  return (name: string) => {
    const [given = '', ...others] = name.split(DOT)
    return given && others.length ? [[...given].slice(0, count).join(''), ...others].join('·') : name
  }
}

/** Names that a register writes without their dot: nobody can tell where they part. */
const UNPARTED = /^\p{Script=Han}{8,}$/u
/** How many characters of such a name are kept, the fewest first. */
const BEGINNINGS = [4, 5, 6]

/** As little of a long name as tells it from those of the other pupils. */
export function shortName(name: string, all: readonly string[]): string {
  const others = all.filter((other) => comparableName(other) !== comparableName(name))
  if (UNPARTED.test(name)) {
    const begin = BEGINNINGS.map((count) => name.slice(0, count)).find((begin) => !others.some((other) => other.startsWith(begin)))
    return begin ? `${begin}…` : name
  }
  if (!DOT.test(name)) return name
  const cut = CUTS.find((cut) => !others.some((other) => comparableName(cut(other)) === comparableName(cut(name))))
  return cut ? cut(name) : name
}
