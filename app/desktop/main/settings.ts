/** The settings store, as features see it: dotted paths in one JSON document. */
export interface Settings {
  getSync(key?: string): unknown
  hasSync(key: string): boolean
  setSync(key: string, value: unknown): void
  unsetSync(key?: string): void
}
