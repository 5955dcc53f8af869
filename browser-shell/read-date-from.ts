/** From now on, all that asks for the time gets it from here. */
export function readDateFrom(now: () => number) {
  Date.now = now
  globalThis.Date = new Proxy(Date, {
    construct: (real, given, asked) => Reflect.construct(real, given.length ? given : [now()], asked),
  })
}
