import { told as answer } from '../../desktop/main/told'
import type { Outcome } from '../../desktop/shared/outcome'

/** What an operation brings, as its answer; all that can go wrong is told here. */
export const told = <Data extends object>(act: () => Data | Promise<Data>): Promise<Outcome<Data>> =>
  answer(async () => ({ success: true as const, ...(await act()) }), '操作没有完成，请重试')(undefined)
