let isReady = false

export const becomeReady = () => {
  isReady = true
}

/** Much of Electron fails with these words until `ready`. */
export function afterReady(refusal: string) {
  if (!isReady) throw new Error(refusal)
}
