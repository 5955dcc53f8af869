import type { Clock } from '../../desktop/main/clock'
import type { Settings } from '../../desktop/main/settings'
import { failure, type Outcome } from '../../desktop/shared/outcome'
import { fields, number, text } from '../../desktop/shared/read'
import { setting } from '../../desktop/shared/setting'
import { examCountdownEnabled } from '../../desktop/shared/settings'
import { type CountdownChoices, type ExamCountdownSettings, normalize } from '../shared/countdown-settings-model'

/** Where each choice is kept. */
const KEYS: Readonly<Record<keyof CountdownChoices, string>> = {
  enabled: examCountdownEnabled.key,
  type: 'examCountdownType',
  displayMode: 'examCountdownDisplayMode',
  theme: 'examCountdownTheme',
  zhongkaoLabel: 'zhongkaoExamLabel',
  zhongkaoDate: 'zhongkaoExamDate',
  gaokaoLabel: 'gaokaoExamLabel',
  gaokaoDate: 'gaokaoExamDate',
  customLabel: 'customExamLabel',
  customDate: 'customExamDate',
}
const choices = Object.keys(KEYS) as (keyof CountdownChoices)[]

/** What is counted down to, and since when. */
const progressAnchor = setting('examCountdownProgressAnchor', (stored) => ({
  targetKey: text(fields(stored).targetKey),
  startedAt: number(fields(stored).startedAt),
}))

export type CountdownSettings = ReturnType<typeof createCountdownSettings>

/** Reads and saves the class's countdown, for everything that shows it. */
export function createCountdownSettings({ settings, clock }: { settings: Settings; clock: Pick<Clock, 'now'> }) {
  function read(): ExamCountdownSettings {
    const stored = Object.fromEntries(choices.map((choice) => [choice, settings.getSync(KEYS[choice])]))
    const chosen = normalize({ ...stored, enabled: settings.get(examCountdownEnabled) }, clock.now())
    return { ...chosen, progressStartedAt: progressStart(`${chosen.type}:${chosen[`${chosen.type}Date`]}`) }
  }

  /** Says when the progress began. It begins anew with another target, but not when the client restarts. */
  function progressStart(targetKey: string): number {
    const anchor = settings.get(progressAnchor)
    if (anchor.targetKey === targetKey && Number.isFinite(anchor.startedAt)) return anchor.startedAt
    const startedAt = clock.now()
    try {
      settings.set(progressAnchor, { targetKey, startedAt })
    } catch (error) {
      console.error('[countdown] its progress is not kept:', error)
    }
    return startedAt
  }

  return {
    read,
    /** Changes what `edited` names, and nothing else. Throws when the disk refuses. */
    save(edited: unknown): Outcome<{ data: ExamCountdownSettings }> {
      const changes = fields(edited)
      const next = normalize({ ...read(), ...changes }, clock.now())
      if (next.type === 'custom' && !next.customDate) return failure('请填写倒计时事项的日期和时间。')
      for (const choice of choices) if (choice in changes) settings.setSync(KEYS[choice], next[choice])
      return { success: true, data: read() }
    },
  }
}
