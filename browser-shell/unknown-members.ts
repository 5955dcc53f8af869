/** Asked by the language itself or by Node.js of any object. */
const harmless = new Set(['then', 'toJSON', 'domain', 'default'])

/** Whatever the shell does not have fails with its name, at the moment it is used. `guard` throws what must not be used now. */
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
