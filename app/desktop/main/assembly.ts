/** What a feature stands on, of which some may be missing. */
type PerhapsMissing<Needs> = { [Name in keyof Needs]: Needs[Name] | undefined }

/**
 * Puts features together one after another. One that can't be made is logged and missing, and with it those that need it:
 * a damaged file of the points must not cost the class its broadcasts.
 */
export function createAssembly<Base>(base: Base) {
  return function join<Needs extends object, Service>(
    create: (base: Base, needs: Needs) => Service,
    needs: PerhapsMissing<NoInfer<Needs>>,
  ): Service | undefined {
    const missing = Object.entries(needs).flatMap(([name, need]) => (need === undefined ? [name] : []))
    if (missing.length) {
      console.error(`[startup] ${create.name} is left out, since it needs what is missing:`, missing.join(', '))
      return undefined
    }
    try {
      return create(base, needs as Needs)
    } catch (error) {
      console.error(`[startup] ${create.name} failed, and the client comes up without it:`, error)
      return undefined
    }
  }
}
