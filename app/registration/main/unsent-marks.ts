import { basename } from 'node:path'
import type { Connection } from '../../connection/main/connection'
import type { Speaker } from '../../desktop/main/channels'
import type { Core } from '../../desktop/main/core'
import { localPath } from '../../desktop/main/senders'
import { fields, number, text } from '../../desktop/shared/read'
import type { KeptForm, Registered } from '../shared/channels'

const TEN_MINUTES_MS = 600_000

/**
 * Remembers what was marked on a page and has not been sent yet, for each class apart: the page itself goes as soon as
 * somebody looks at another tool.
 */
export function rememberUnsentMarks(
  { channels, senders, clock }: Pick<Core, 'channels' | 'senders' | 'clock'>,
  { connection }: { connection: Pick<Connection, 'classId'> },
) {
  const kept = new Map<string, { marks: unknown; end: number }>()
  const keyOf = (page: unknown, classId: unknown) => `${text(page)} ${text(classId)}`

  channels.hear('keep-unsent-marks', senders.anyPage, (said) => {
    const { page, classId, marks = null, lasts } = fields(said)
    if (marks === null) kept.delete(keyOf(page, classId))
    else kept.set(keyOf(page, classId), { marks, end: clock.steadyNow() + (number(lasts) || 0) })
  })

  channels.answer('read-unsent-marks', senders.anyPage, (said) => {
    const { page, classId } = fields(said)
    const found = kept.get(keyOf(page, classId))
    return { marks: found && clock.steadyNow() < found.end ? found.marks : null }
  })

  return {
    /** Call when a page begins to send its form. Returns a function to call at the end, when that page may be gone. */
    send({ url }: Speaker) {
      const key = keyOf(basename(localPath(url)), connection.classId())
      return (registered: Registered): void => {
        const { isSending, choices } = fields(kept.get(key)?.marks)
        if (!isSending) return
        kept.delete(key)
        if (!registered?.left.length) return
        // Whoever comes back to the form finds those chosen whom the school does not have.
        const marks: KeptForm = { chosen: registered.left, unconfirmed: registered.unconfirmed, choices, isSending: false }
        kept.set(key, { marks, end: clock.steadyNow() + TEN_MINUTES_MS })
      }
    },
  }
}
