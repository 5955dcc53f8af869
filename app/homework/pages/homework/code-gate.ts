import { isReceiptCode } from '../../shared/receipt-code'

/** The pause after each answer, so that its colour is seen before the next one's. */
const REST_MS = 1000
/** How long a code that stays in front of the camera is not sent again. */
const SAME_CODE_MS = 3000
const OTHER_CODE_MS = 2000
/** How long two sheets count as lying there. One of their codes may not be read in each picture, and the other is not handed in alone. */
const TWO_SHEETS_MS = 2000

/**
 * A camera sees the same code many times a second. Lets one code at a time to the school, which `send` asks; what comes
 * meanwhile has to be shown again. `rested` runs when the next one may come. Where there are codes of two sheets nobody knows which
 * of them is handed in: neither is, and `doubled` hears of it.
 */
export function createCodeGate({
  send,
  rested,
  doubled,
}: {
  send: (code: string) => Promise<void>
  rested: () => void
  doubled: (isDoubled: boolean) => void
}) {
  let last = ''
  let isBusy = false
  let untilOne: ReturnType<typeof setTimeout> | undefined

  function waitForOne(): void {
    if (untilOne === undefined) doubled(true)
    clearTimeout(untilOne)
    untilOne = setTimeout(() => {
      untilOne = undefined
      doubled(false)
    }, TWO_SHEETS_MS)
  }

  const forget = (code: string, ms: number) =>
    setTimeout(() => {
      if (last === code) last = ''
    }, ms)

  /** Call with all codes of a picture. */
  return async (codes: readonly string[]): Promise<void> => {
    if (isBusy) return
    const receipts = codes.filter(isReceiptCode)
    if (receipts.length > 1) return waitForOne()
    const [code = ''] = receipts.length ? receipts : codes
    if (untilOne !== undefined || code === last) return
    last = code
    if (!receipts.length) {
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
