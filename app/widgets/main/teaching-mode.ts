import { every } from '../../desktop/main/clock'
import type { Core } from '../../desktop/main/core'
import { createEvents } from '../../desktop/main/events'
import { isTeachingWindow } from '../shared/teaching-window'
import type { FloatingWindows } from './floating-windows'
import { createForegroundWindowProbe, type ForegroundWindowProbe } from './foreground-window'

const LOOK_EVERY_MS = 5000

/** The moments of a teacher's own programs that features join. */
export type TeachingEvents = { changed: (isTaught: boolean) => void }

export interface TeachingModeNeeds {
  core: Pick<Core, 'clock' | 'platform' | 'quit'>
  floatingWindows: Pick<FloatingWindows, 'isAnySeen' | 'suppress'>
  probe?: Pick<ForegroundWindowProbe, 'query' | 'stop'>
}

/** Keeps the desktop clear while a teacher shows slides, a page or a whiteboard over the whole screen. */
export function createTeachingMode({ core, floatingWindows, probe = createForegroundWindowProbe(core) }: TeachingModeNeeds) {
  const events = createEvents<TeachingEvents>('teaching-mode')
  const watchers = [floatingWindows.isAnySeen]
  let isOn = false

  /** Looks now, and says whether somebody teaches with a program of their own. Where that cannot be seen, nothing changes. */
  async function look(): Promise<boolean> {
    if (core.platform !== 'win32') return false
    const window = await probe.query()
    const isTaught = window ? isTeachingWindow(window, process.pid) : isOn
    if (isTaught !== isOn) {
      isOn = isTaught
      console.info('[teaching-mode]', isOn ? 'the desktop is kept clear for' : 'over, before is now', window?.processName)
      floatingWindows.suppress('slides', isOn)
      events.tell('changed', isOn)
    }
    return isOn
  }

  if (core.platform === 'win32') {
    const stopLooking = every(core.clock, LOOK_EVERY_MS, () => {
      if (isOn || watchers.some((needsIt) => needsIt())) void look()
      else probe.stop()
    })
    core.quit.stopAtQuit(() => {
      stopLooking()
      probe.stop()
    })
  }

  return {
    on: events.on,
    isOn: () => isOn,
    look,
    /** Has it looked for, every few seconds, while `needsIt`: it costs a program that runs along. */
    watchFor: (needsIt: () => boolean) => void watchers.push(needsIt),
  }
}

export type TeachingMode = ReturnType<typeof createTeachingMode>
