import type { Core } from '../../desktop/main/core'
import { fields, number, text } from '../../desktop/shared/read'

/**
 * Remembers what was marked on a page and has not been sent yet, for each class apart: the page itself goes as soon as
 * somebody looks at another tool.
 */
export function rememberUnsentMarks({ channels, senders, clock }: Pick<Core, 'channels' | 'senders' | 'clock'>): void {
  const kept = new Map<string, { marks: unknown; end: number }>()
  const keyOf = (said: unknown) => [fields(said).page, fields(said).classId].map(text).join(' ')

  channels.hear('keep-unsent-marks', senders.anyPage, (said) => {
    const { marks = null, lasts } = fields(said)
    if (marks === null) kept.delete(keyOf(said))
    else kept.set(keyOf(said), { marks, end: clock.steadyNow() + (number(lasts) || 0) })
  })

  channels.answer('read-unsent-marks', senders.anyPage, (said) => {
    const found = kept.get(keyOf(said))
    return { marks: found && clock.steadyNow() < found.end ? found.marks : null }
  })
}
