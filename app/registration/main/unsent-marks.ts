import { basename } from 'node:path'
import type { Speaker } from '../../desktop/main/channels'
import type { Core } from '../../desktop/main/core'
import { localPath } from '../../desktop/main/senders'
import { fields, number, text } from '../../desktop/shared/read'

/**
 * Remembers what was marked on a page and has not been sent yet, for each class apart: the page itself goes as soon as
 * somebody looks at another tool.
 */
export function rememberUnsentMarks({ channels, senders, clock }: Pick<Core, 'channels' | 'senders' | 'clock'>): void {
  const kept = new Map<string, { marks: unknown; end: number }>()
  const keyOf = ({ url }: Speaker, said: unknown) => `${basename(localPath(url))} ${text(fields(said).classId)}`

  channels.hear('keep-unsent-marks', senders.anyPage, (said, speaker) => {
    const { marks = null, lasts } = fields(said)
    if (marks === null) kept.delete(keyOf(speaker, said))
    else kept.set(keyOf(speaker, said), { marks, end: clock.steadyNow() + (number(lasts) || 0) })
  })

  channels.answer('read-unsent-marks', senders.anyPage, (said, speaker) => {
    const found = kept.get(keyOf(speaker, said))
    return { marks: found && clock.steadyNow() < found.end ? found.marks : null }
  })
}
