/** A value that this PC keeps. Its feature declares it once, in `shared/settings.ts`, and everybody reads it by that. */
export interface Setting<Value> {
  /** Its path in the settings document. */
  key: string
  /** Makes a usable value of whatever is stored: nothing on a new PC, anything in a document that somebody has edited. */
  read: (stored: unknown) => Value
}

export const setting = <Value>(key: string, read: (stored: unknown) => Value): Setting<Value> => ({ key, read })

/** A switch; `otherwise` counts where nothing is stored that says on or off. */
export const switchSetting = (key: string, otherwise: boolean): Setting<boolean> =>
  setting(key, (stored) => (typeof stored === 'boolean' ? stored : otherwise))
