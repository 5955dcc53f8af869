let ready = false

export const isReady = () => ready
export const becomeReady = () => {
  ready = true
}

/** Much of Electron fails with these words until `ready`. */
export function afterReady(refusal: string) {
  if (!ready) throw new Error(refusal)
}
