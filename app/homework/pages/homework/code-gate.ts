import { isReceiptCode } from '../../shared/receipt-code'

/** The pause after each answer, so that its colour is seen before the next one's. */
const REST_MS = 1000
/** How long a code that stays in front of the camera is not sent again. */
const SAME_CODE_MS = 3000
const OTHER_CODE_MS = 2000

/**
 * A camera sees the same code many times a second. Lets one code at a time to the school, which `send` asks; what comes
 * meanwhile has to be shown again. `rested` runs when the next one may come.
 */
export function createCodeGate({ send, rested }: { send: (code: string) => Promise<void>; rested: () => void }) {
  let last = ''
  let isBusy = false

  const forget = (code: string, ms: number) =>
    setTimeout(() => {
      if (last === code) last = ''
    }, ms)

  return async (code: string): Promise<void> => {
    if (isBusy || code === last) return
    last = code
    if (!isReceiptCode(code)) {
      console.info('[homework] not a code of homework:', code.slice(0, 80))
      forget(code, OTHER_CODE_MS)
      return
    }
    isBusy = true
    await send(code)
    forget(code, SAME_CODE_MS)
    setTimeout(() => {
      isBusy = false
      rested()
    }, REST_MS)
  }
}
