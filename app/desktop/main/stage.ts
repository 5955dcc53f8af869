/** Something that the class sees or hears, or that is recorded of it. */
export interface Appearance {
  kind: 'broadcast' | 'speech' | 'sound' | 'confirmation' | 'reward' | 'call' | 'question' | 'exam' | 'recording' | 'shutdown'
  /** People sent it, or this PC plays it by itself. */
  origin: 'live' | 'local'
  /** Waiting: it is about to come, and nothing may take its place. */
  state: 'shown' | 'waiting'
}

/** What is showing or playing now. Whoever would disturb the class asks here first. */
export function createStage() {
  const sources: (() => readonly Appearance[])[] = []
  return {
    /** Each feature tells its own, whenever somebody asks. */
    report: (source: () => readonly Appearance[]) => void sources.push(source),
    now: (): Appearance[] => sources.flatMap((source) => source()),
  }
}

export type Stage = ReturnType<typeof createStage>
