/** Lets other features join what happens in a service. They are told in the order in which they joined. */
export function createEvents<Events extends { [Name in keyof Events]: (...news: never[]) => void }>(tag: string) {
  const listeners: { [Name in keyof Events]?: ((...news: Parameters<Events[Name]>) => void)[] } = {}
  return {
    on<Name extends keyof Events>(name: Name, listener: (...news: Parameters<Events[Name]>) => void): void {
      listeners[name] = [...(listeners[name] ?? []), listener]
    },
    /** A failing listener is logged; it neither stops the service nor starves the others. */
    tell<Name extends keyof Events>(name: Name, ...news: Parameters<Events[Name]>): void {
      for (const listener of listeners[name] ?? []) {
        try {
          listener(...news)
        } catch (error) {
          console.error(`[${tag}] ${String(name)}:`, error)
        }
      }
    },
  }
}
