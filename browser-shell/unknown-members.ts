/** Members that the language itself or Node.js looks for in any object. */
const harmless = new Set(['then', 'toJSON', 'domain', 'default'])

/** Has every use of a member that the shell lacks fail with the member's name. `guard` throws when a member must not be used now. */
export function refuseUnknown<Type extends object>(name: string, offered: Type, guard: (member: string) => void = () => {}): Type {
  return new Proxy(offered, {
    get(target, key, receiver) {
      if (typeof key === 'string' && !(key in Object.prototype)) {
        if (!(key in target)) {
          if (harmless.has(key)) return undefined
          throw new Error(`browser-shell has no ${name}.${key}`)
        }
        guard(key)
      }
      return Reflect.get(target, key, receiver)
    },
  })
}
