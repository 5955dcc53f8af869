import { powerSaveBlocker } from 'electron'
import type { Connection } from '../../connection/main/connection'
import { every } from '../../desktop/main/clock'
import type { Core } from '../../desktop/main/core'
import type { MainWindowControl } from '../../desktop/main/main-window'
import { text } from '../../desktop/shared/read'
import type { Setting } from '../../desktop/shared/setting'
import { followClock } from '../shared/exam-display-model'
import { clockMoves, heldExam, readHeldExam } from '../shared/settings'

const LOOK_EVERY_MS = 1000
/** A smaller move is not told: clocks are never quite exact. */
const LEAST_MOVE_MS = 2000

export interface ExamNeeds {
  connection: Pick<Connection, 'classId'>
  mainWindow: Pick<MainWindowControl, 'on'>
}

/**
 * An exam is held by its page. What that cannot do is keep the screen lit, see that somebody has set the PC's clock, and
 * have the class left in peace while the page is away.
 */
export function createExam(core: Core, { connection, mainWindow }: ExamNeeds) {
  const { clock, settings, quit, announcer, channels, senders, stage } = core
  let held = settings.get(heldExam)
  let moves = settings.get(clockMoves)
  let wakeLock: number | undefined

  function keep<Value>(setting: Setting<Value>, value: Value): void {
    try {
      settings.set(setting, value)
    } catch (error) {
      console.error('[exam] forgotten at the next start:', error)
    }
  }

  function hold(exam: typeof held): void {
    held = exam
    keep(heldExam, held)
  }

  mainWindow.on('screenTaken', (isTaken) => {
    if (wakeLock !== undefined) powerSaveBlocker.stop(wakeLock)
    // The screen stays lit though nobody touches the PC for two hours.
    wakeLock = isTaken ? powerSaveBlocker.start('prevent-display-sleep') : undefined
  })

  /**
   * Whether the class sits an exam: from when it waits in front of the exam's screen until the time is up, whatever
   * the screen shows then.
   */
  function isHeld(): boolean {
    const now = clock.now()
    return held?.classId === text(connection.classId()) && now < held.endAt && (now >= held.startAt || wakeLock !== undefined)
  }
  stage.report(() => (isHeld() ? [{ kind: 'exam', origin: 'live', state: 'shown' }] : []))

  const page = senders.page('exam-display')
  channels.hear('exam-held', page, (exam) => hold(readHeldExam(exam)))
  channels.answer('get-clock-moves', page, () => moves)

  /** How far the PC's clock is ahead of one that nobody can set. */
  const ahead = () => clock.now() - performance.now()
  let known = ahead()
  quit.stopAtQuit(
    every(clock, LOOK_EVERY_MS, () => {
      const moved = Math.round(ahead() - known)
      if (Math.abs(moved) < LEAST_MOVE_MS) return
      known += moved
      moves += moved
      keep(clockMoves, moves)
      if (held) hold(followClock(held, moved, clock.now()))
      announcer.pushToPages(page, 'clock-was-set', moves)
    }),
  )
}
