import type { Clock } from '../../desktop/main/clock'
import type { Appearance, Stage } from '../../desktop/main/stage'

/**
 * Says when a sound is heard. The ranks come before each other in this order:
 * - pressed: somebody at the PC wants it now, in place of what was pressed before;
 * - reminder: this PC brings it up by itself, when it is a reminder's turn;
 * - sent: people want the class to hear it, one after the other;
 * - aside: somebody plays something long, such as a film or an old message; the last one comes first;
 * - music: this PC plays it by itself, and not during an exam.
 * The last two pause for all ranks before them, and go on afterwards. Reminders and music end for good when people send something.
 */
export type SoundRank = 'pressed' | 'reminder' | 'sent' | 'aside' | 'music'

export interface Sound<Result> {
  rank: SoundRank
  kind: 'speech' | 'sound'
  /** Aborted when nobody wants the sound any more. */
  signal: AbortSignal
  /** When a sound that has not begun is out of date, by this PC's time of day in milliseconds. */
  expiresAt?: number
  /** Settles once it is over, or cannot be played. What was interrupted is played once more, from its beginning unless it `goesOn`. */
  play(signal: AbortSignal): Promise<Result>
  /** Whether it takes so long that it goes on where it was interrupted. */
  goesOn(): boolean
}

interface Entry extends Omit<Sound<unknown>, 'play'> {
  play(signal: AbortSignal): Promise<unknown>
  leave(result?: unknown): void
  /** Since when it is not heard. */
  silentSince: number
  wasInterrupted: boolean
}

/** How long a sound may wait, or stay interrupted, until nobody needs it any more. */
const PATIENCE_MS: Record<SoundRank, number> = {
  pressed: Number.POSITIVE_INFINITY,
  reminder: 60_000,
  sent: 30 * 60_000,
  aside: 30 * 60_000,
  music: 5 * 60_000,
}
/** How long a sound may take that others wait for: one that takes longer hangs. */
const LONGEST_MS = 30 * 60_000
/** How often to look whether a call has begun or ended, since nobody tells this line. */
const LOOK_EVERY_MS = 300
/** How long after a called name nothing begins but what somebody has just started, since another name may follow. */
const QUIET_MS = 3000

/** The one line for all that sounds in the classroom. One sound is heard at a time, and during a call only what somebody has pressed. */
export function createSoundLine({ clock, stage }: { clock: Clock; stage: Pick<Stage, 'report' | 'now' | 'isLeftInPeace'> }) {
  let line: readonly Entry[] = []
  let heard: { entry: Entry; playing: AbortController } | undefined
  let pressedAt = Number.NEGATIVE_INFINITY
  let cancelLook = () => {}

  stage.report(() =>
    line.map(
      (entry): Appearance => ({
        kind: entry.kind,
        origin: entry.rank === 'reminder' || entry.rank === 'music' ? 'local' : 'live',
        state: entry === heard?.entry ? 'shown' : 'waiting',
      }),
    ),
  )

  const isOnPhone = () => stage.now().some(({ kind }) => kind === 'call')

  /** What is to be heard now. */
  function choose(): Entry | undefined {
    const pressed = line.filter(({ rank }) => rank === 'pressed').pop()
    if (pressed || isOnPhone()) return pressed
    // Reminders and messages are heard to their end: half a message tells nobody anything.
    if (heard?.entry.rank === 'reminder' || heard?.entry.rank === 'sent') return heard.entry
    const isQuiet = clock.steadyNow() - pressedAt >= QUIET_MS
    const ready = line.filter(({ rank, wasInterrupted }) => isQuiet || (rank === 'aside' && !wasInterrupted))
    const next = (wanted: SoundRank) => ready.filter(({ rank }) => rank === wanted)
    return next('reminder')[0] ?? next('sent')[0] ?? next('aside').pop() ?? (stage.isLeftInPeace() ? undefined : next('music')[0])
  }

  /** Lets long sounds that somebody has started pause for a call, and for what is pressed after them. */
  function stepAside(): void {
    for (const entry of line) if (entry.rank === 'pressed' && entry.goesOn()) entry.rank = 'aside'
  }

  /** Whether nobody needs to hear what is silent now. A reminder that has begun, such as eye exercises, is as patient as music. */
  function isLate({ rank, silentSince, expiresAt = Number.POSITIVE_INFINITY, goesOn }: Entry): boolean {
    const patience = PATIENCE_MS[rank === 'reminder' && goesOn() ? 'music' : rank]
    return clock.steadyNow() - silentSince > patience || (!goesOn() && clock.now() >= expiresAt)
  }

  function look(): void {
    cancelLook()
    const isCalled = isOnPhone()
    if (isCalled) stepAside()
    const isOver = (entry: Entry) => (isCalled && entry.rank === 'reminder' && !entry.goesOn()) || (entry !== heard?.entry && isLate(entry))
    // `end` looks once more.
    if (line.some(isOver)) end(isOver)
    else hearNext()
  }

  function hearNext(): void {
    const next = choose()
    if (next !== heard?.entry) {
      interrupt()
      if (next) void start(next)
    }
    if (line.length) cancelLook = clock.after(LOOK_EVERY_MS, look)
  }

  function interrupt(): void {
    if (!heard) return
    const { entry, playing } = heard
    heard = undefined
    entry.silentSince = clock.steadyNow()
    entry.wasInterrupted = true
    playing.abort()
  }

  async function start(entry: Entry): Promise<void> {
    const playing = new AbortController()
    heard = { entry, playing }
    const isHeard = () => heard?.playing === playing
    const giveUp = () => isHeard() && end((one) => one === entry)
    const isWaitedFor = entry.rank !== 'aside' && entry.rank !== 'music'
    const cancelLimit = isWaitedFor ? clock.after(LONGEST_MS, giveUp) : () => {}
    let result: unknown
    try {
      result = await entry.play(playing.signal)
    } catch (error) {
      console.error('[sound] not played:', error)
    }
    cancelLimit()
    if (isHeard()) end((one) => one === entry, result)
  }

  function end(isMeant: (entry: Entry) => boolean, result?: unknown): void {
    const ended = line.filter(isMeant)
    if (!ended.length) return
    line = line.filter((entry) => !ended.includes(entry))
    if (ended.some(({ rank }) => rank === 'pressed')) pressedAt = clock.steadyNow()
    if (heard && ended.includes(heard.entry)) {
      const { playing } = heard
      heard = undefined
      playing.abort()
    }
    for (const { leave } of ended) leave(result)
    look()
  }

  return {
    /**
     * Has a sound heard when its turn comes. Resolves once it is over, with undefined when it was not heard to its end. While a
     * reminder plays a sound, such as eye exercises, other reminders come without their voice.
     */
    hear<Result>(sound: Sound<Result>): Promise<Result | undefined> {
      const { rank, signal } = sound
      const isTaken = rank === 'reminder' && line.some((other) => other.rank === 'reminder' && other.kind === 'sound')
      if (signal.aborted || isTaken) return Promise.resolve(undefined)
      return new Promise((resolve) => {
        const leaveLine = () => end((one) => one === entry)
        const entry: Entry = {
          ...sound,
          silentSince: clock.steadyNow(),
          wasInterrupted: false,
          leave(result) {
            signal.removeEventListener('abort', leaveLine)
            resolve(result as Result | undefined)
          },
        }
        signal.addEventListener('abort', leaveLine)
        if (rank === 'pressed' || rank === 'aside') stepAside()
        line = [...line, entry]
        if (rank === 'pressed' && line.some((other) => other !== entry && other.rank === rank)) {
          end((other) => other !== entry && other.rank === rank)
        } else look()
      })
    },
    /** Ends all sounds of these ranks, whether they are heard or wait. */
    end: (...ranks: readonly SoundRank[]) => end(({ rank }) => ranks.includes(rank)),
    heard: (): Pick<Sound<unknown>, 'rank' | 'kind'> | undefined => heard?.entry,
    /** Whether the sound of this signal is the one that is heard. */
    isHeard: ({ signal }: Pick<Sound<unknown>, 'signal'>) => heard?.entry.signal === signal,
    /** Whether nothing is heard, and nothing waits for its turn. */
    isSilent: () => !line.length,
  }
}

export type SoundLine = ReturnType<typeof createSoundLine>
