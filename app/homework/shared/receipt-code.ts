import { fields, text } from '../../desktop/shared/read'

/** What people are told as long as nobody can know which of two sheets is handed in. */
export const TWO_SHEETS = '画面里有两份作业的二维码，请只留一份'

const PLAIN = [/^HW[2-9A-HJ-NP-Z]{12}$/i, /^HW-[0-9A-F]{12}$/i, /^S[0-9A-F]{6}$/i]

/** Whether a QR code is one of those that the school prints on homework. The school reads the rest of it. */
export function isReceiptCode(code: string): boolean {
  try {
    return text(fields(JSON.parse(code)).type).toLowerCase() === 'homework_receipt'
  } catch {
    return PLAIN.some((form) => form.test(code.trim()))
  }
}
