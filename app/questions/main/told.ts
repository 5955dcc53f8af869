import type { Outcome } from '../../desktop/shared/outcome'

/** What `act` gives, or in words for people what went wrong. All that can is told in this one place. */
export async function told<Data extends object>(act: () => Data | Promise<Data>): Promise<Outcome<Data>> {
  try {
    return { success: true, ...(await act()) }
  } catch (error) {
    const { message } = error as Error
    if (/\p{Script=Han}/u.test(message)) return { success: false, message }
    console.error('[questions]', error)
    return { success: false, message: '操作没有完成，请重试' }
  }
}
