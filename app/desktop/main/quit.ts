/** Something that must be given back before the process may end, such as the desktop's own background. */
export type Restore = () => Promise<unknown> | undefined

/**
 * Orders the end: first the desktop is given back, then the live services stop, the one that came up last before those
 * it stands on. `isQuiting` is set from the first moment and never cleared.
 */
export function createQuitSequence({
  quit,
}: {
  /** Asks the platform to quit again, once the desktop is restored. */
  quit: () => void
}) {
  const restores: Restore[] = []
  const cleanUps: (() => void)[] = []
  let quiting = false
  let restoring: 'not yet' | 'under way' | 'done' = 'not yet'

  /** True when this notice has to wait; the platform is asked to quit again afterwards. */
  function waitForDesktopRestoreBeforeQuit(notice: { preventDefault(): void }): boolean {
    quiting = true
    if (restoring === 'not yet') {
      // Closing the last window may ask to quit once more while the restore starts.
      restoring = 'under way'
      const pending = restores.flatMap((restore) => attempt(restore) ?? [])
      if (pending.length)
        void Promise.allSettled(pending).then(() => {
          restoring = 'done'
          quit()
        })
      else restoring = 'done'
    }
    if (restoring === 'done') return false
    notice.preventDefault()
    return true
  }

  return {
    isQuiting: () => quiting,
    /** Sets `isQuiting` first: the windows would otherwise take their closing for a person's, and stay. */
    quitProgram() {
      quiting = true
      quit()
    },
    restoreAtQuit: (restore: Restore) => void restores.push(restore),
    /** `cleanUp` may run more than once. */
    stopAtQuit: (cleanUp: () => void) => void cleanUps.unshift(cleanUp),
    onNotice(notice: { preventDefault(): void }) {
      if (waitForDesktopRestoreBeforeQuit(notice)) return
      for (const cleanUp of cleanUps) attempt(cleanUp)
    },
  }
}

export type QuitSequence = ReturnType<typeof createQuitSequence>

/** Nothing that fails on the way out may keep the client from ending. */
function attempt<Result>(run: () => Result): Result | undefined {
  try {
    return run()
  } catch (error) {
    console.error('[quit]', error)
    return undefined
  }
}
