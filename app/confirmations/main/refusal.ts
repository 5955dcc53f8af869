/** Ends an operation, in words for people. */
export function refuse(message: string): never {
  throw new Error(message)
}

type Failure = { success: false; message: string }

/** Makes what an operation throws its answer. What was not written for people is logged instead. */
export const told =
  <Said, Reply>(run: (said: Said) => Reply | Promise<Reply>) =>
  async (said: Said): Promise<Reply | Failure> => {
    try {
      return await run(said)
    } catch (error) {
      const { message } = error as Error
      if (/\p{Script=Han}/u.test(message)) return { success: false, message }
      console.error('[confirmations]', error)
      return { success: false, message: '操作失败，请重试' }
    }
  }
