import type { Core } from '../../desktop/main/core'
import { fields, text } from '../../desktop/shared/read'

const TEN_MINUTES_MS = 600_000

/** For so long the marks of these pages outlive the page itself, which goes as soon as somebody looks at another tool. */
const KEPT_MS: Readonly<Record<string, number>> = {
  attendance: TEN_MINUTES_MS,
  points: TEN_MINUTES_MS,
  violations: TEN_MINUTES_MS,
  homework: TEN_MINUTES_MS,
  // The page itself knows on which day the roll was taken.
  'smart-attendance': 86_400_000,
}

/** Remembers what was marked on a page and has not been sent yet, for each class apart. */
export function rememberUnsentMarks({ channels, senders, clock }: Pick<Core, 'channels' | 'senders' | 'clock'>): void {
  const kept = new Map<string, { marks: unknown; at: number }>()
  const pages = Object.keys(KEPT_MS).map((name) => ({ name, speaks: senders.page(name) }))
  const isOne = senders.page(...Object.keys(KEPT_MS))

  channels.hear('keep-unsent-marks', isOne, (said, speaker) => {
    const { classId, marks = null } = fields(said)
    const name = pages.find(({ speaks }) => speaks(speaker))?.name
    const key = `${name} ${text(classId)}`
    if (marks === null) kept.delete(key)
    else kept.set(key, { marks, at: clock.steadyNow() })
  })

  channels.answer('read-unsent-marks', isOne, (said, speaker) => {
    const name = pages.find(({ speaks }) => speaks(speaker))?.name ?? ''
    const found = kept.get(`${name} ${text(fields(said).classId)}`)
    const isFresh = found && clock.steadyNow() - found.at < (KEPT_MS[name] ?? 0)
    return { marks: isFresh ? found.marks : null }
  })
}
