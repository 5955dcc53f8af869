import { type Outcome, orThrow } from '../../desktop/shared/outcome'
import { ask, listen } from '../../page-kit/channels'
import type { LocalRecurringStateView } from '../shared/local-recurring-rule'

/** What the cards about the reminders of this PC show. */
export type Reminders = { state: LocalRecurringStateView }

const shown: ((changes: Reminders) => void)[] = []

export const loadState = async (): Promise<LocalRecurringStateView> => orThrow(await ask('get-local-recurring-runtime-state')).state

/** Tells a card of changes from elsewhere. The state is read once for all cards. */
export const followState = (take: (changes: Reminders) => void) => void shown.push(take)

listen('local-recurring-state-changed', async () => {
  try {
    const state = await loadState()
    for (const take of shown) take({ state })
  } catch (error) {
    console.warn('[local-recurring]', error)
  }
})

/** Waits for an answer, which says `done` when it is a success. */
export async function telling<Answer extends Outcome>(asked: Promise<Answer>, done: string): Promise<Answer> {
  const answer = await asked
  return answer.success ? { ...answer, message: done } : answer
}
