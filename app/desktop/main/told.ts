import { type Failure, failure, type Outcome, Refusal } from '../shared/outcome'

/** Turns what an operation throws into its answer: a refusal in its own words, anything else as `otherwise`, with the fault in the log. */
export const told =
  <Said, Reply>(run: (said: Said) => Reply | Promise<Reply>, otherwise = '操作失败，请重试') =>
  async (said: Said): Promise<Reply | Failure> => {
    try {
      return await run(said)
    } catch (error) {
      if (error instanceof Refusal) return failure(error.message)
      console.error(otherwise, error)
      return failure(otherwise)
    }
  }

/** Makes an answer of an operation: what it brings, or why it has failed. */
export const outcomeOf = <Data extends object>(run: () => Data | Promise<Data>): Promise<Outcome<Data>> =>
  told(async () => ({ success: true as const, ...(await run()) }), '操作没有完成，请重试')(undefined)
