import { powerSaveBlocker } from 'electron'
import { every } from '../../desktop/main/clock'
import type { Core } from '../../desktop/main/core'
import type { MainWindowControl } from '../../desktop/main/main-window'

const LOOK_EVERY_MS = 1000
/** Less than this is how clocks go. */
const LEAST_MOVE_MS = 2000

type ExamCore = Pick<Core, 'clock' | 'quit' | 'announcer' | 'senders' | 'stage'>

/** An exam is held by its page. What that cannot do is keep the screen lit, and see that somebody has set the PC's clock. */
export function createExam(
  { clock, quit, announcer, senders, stage }: ExamCore,
  { mainWindow }: { mainWindow: Pick<MainWindowControl, 'on'> },
) {
  let lit: number | undefined
  mainWindow.on('screenTaken', (isTaken) => {
    if (lit !== undefined) powerSaveBlocker.stop(lit)
    // Nobody touches the PC for two hours.
    lit = isTaken ? powerSaveBlocker.start('prevent-display-sleep') : undefined
  })
  stage.report(() => (lit === undefined ? [] : [{ kind: 'exam', origin: 'live', state: 'shown' }]))

  /** Before a clock that nobody can set. */
  const ahead = () => clock.now() - performance.now()
  let known = ahead()
  quit.stopAtQuit(
    every(clock, LOOK_EVERY_MS, () => {
      const moved = Math.round(ahead() - known)
      if (Math.abs(moved) < LEAST_MOVE_MS) return
      known += moved
      announcer.pushToPages(senders.page('exam-display'), 'clock-was-set', moved)
    }),
  )
}
