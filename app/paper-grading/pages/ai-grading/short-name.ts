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

/** As little of a long name as tells it from those of the other pupils. */
export function shortName(name: string, all: readonly string[]): string {
  if (!DOT.test(name)) return name
  const others = all.filter((other) => comparableName(other) !== comparableName(name))
  const cut = CUTS.find((cut) => !others.some((other) => comparableName(cut(other)) === comparableName(cut(name))))
  return cut ? cut(name) : name
}
