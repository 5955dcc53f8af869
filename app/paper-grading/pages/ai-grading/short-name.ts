import { comparableName } from '../../../class-data/shared/pupils'
import { NAME_DOTS } from '../../../desktop/shared/name-dots'

const DOT = new RegExp(`[${NAME_DOTS}]`)

const givenName = (name: string) => name.split(DOT)[0] || name

/** The first part of a long name, which ends at a dot, and as much more as it takes to tell it from another pupil's. */
export function shortName(name: string, all: readonly string[]): string {
  if (givenName(name) === name) return name
  const [own, given] = [name, givenName(name)].map(comparableName)
  const others = all.filter((other) => comparableName(givenName(other)) === given).map(comparableName)
  const isShared = (start: string) => others.some((other) => other !== own && other.startsWith(comparableName(start)))
  let length = givenName(name).length
  while (length < name.length && isShared(name.slice(0, length))) length++
  // A seat number behind the name is not cut off from its 号.
  return /^\d*号$/.test(name.slice(length)) ? name : name.slice(0, length)
}
