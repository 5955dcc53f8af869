import { isReceiptCode } from '../../shared/receipt-code'

/** The pause after each answer, so that its colour is seen before the next one's. */
const REST_MS = 1000
/** How long a code that stays in front of the camera is not sent again. */
const SAME_CODE_MS = 3000
const OTHER_CODE_MS = 2000
/** For so long only one of two sheets has to be seen before it is handed in. No camera shows each code in each picture. */
const ALONE_MS = 1000
/** Where neither is seen any more, both are gone after this time. Codes that are hard to read are only seen every few seconds. */
const GONE_MS = 3000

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
  /** When two sheets were seen last, as long as one of them may still lie there unread. */
  let doubledAt: number | undefined

  /** Whether nobody knows which sheet is handed in. */
  function isDoubled(receipts: readonly string[]): boolean {
    const now = performance.now()
    if (receipts.length > 1) {
      if (doubledAt === undefined) doubled(true)
      doubledAt = now
    } else if (doubledAt !== undefined && now - doubledAt >= (receipts.length ? ALONE_MS : GONE_MS)) {
      doubledAt = undefined
      doubled(false)
    }
    return doubledAt !== undefined
  }

  const forget = (code: string, ms: number) =>
    setTimeout(() => {
      if (last === code) last = ''
    }, ms)

  /** Call with all codes of each picture, also where there are none. */
  return async (codes: readonly string[]): Promise<void> => {
    if (isBusy) return
    const receipts = codes.filter(isReceiptCode)
    if (isDoubled(receipts)) return
    const [code] = receipts.length ? receipts : codes
    if (code === undefined || code === last) return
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
