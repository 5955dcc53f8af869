/**
 * Changes several fields at once, and returns what they belong to. `Object.assign` would also take a field that is misspelt, and
 * `undefined` where there has to be something.
 */
export function assign<Thing extends object, Changes extends Partial<Thing>>(
  thing: Thing,
  changes: Changes & Fitting<Thing, Changes>,
): Thing {
  return Object.assign(thing, changes)
}

type Fitting<Thing, Changes> = { [Field in keyof Changes]: Field extends keyof Thing ? Thing[Field] : NoSuchField }
interface NoSuchField {
  isMissing: never
}

/** Gives something members that its type does not have, as a function or an element of a page. */
export const extend = <Thing extends object, More extends object>(thing: Thing, more: More): Thing & More => Object.assign(thing, more)
