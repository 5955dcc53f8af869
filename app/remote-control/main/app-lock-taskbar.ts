import { type Clock, pause } from '../../desktop/main/clock'
import { addClass, execPowerShellEncoded } from '../../desktop/main/power-shell'
import type { RunCommand } from '../../desktop/main/run-command'

const ATTEMPTS = 3

export interface TaskbarNeeds {
  clock: Clock
  /** False when Windows has not obeyed. */
  apply: (visible: boolean) => Promise<boolean>
  /** Whether a client that was killed has left the taskbar hidden: `restore` then shows it. */
  wasHidden: boolean
  /** Remembers that for the next start. */
  keepHidden: (isHidden: boolean) => void
  retryMs?: number
}

/**
 * Hides the taskbar for the lock and shows it again. One request follows another, and only the newest is tried again, so
 * that the last word counts however fast somebody locks and unlocks.
 */
export function createTaskbarController({ clock, apply, wasHidden, keepHidden, retryMs = 250 }: TaskbarNeeds) {
  let newest = 0
  let owned = wasHidden
  let last: Promise<unknown> = Promise.resolve()
  let cancelLater = () => {}

  function own(isHidden: boolean): void {
    if (owned === isHidden) return
    owned = isHidden
    try {
      keepHidden(isHidden)
    } catch (error) {
      console.warn('[app-lock] the next start will not know of the taskbar:', error)
    }
  }

  function request(visible: boolean): Promise<boolean> {
    cancelLater()
    const number = ++newest
    if (!visible) own(true)
    const done = last.then(() => carryOut(visible, () => number === newest))
    last = done
    return done
  }

  async function carryOut(visible: boolean, isNewest: () => boolean): Promise<boolean> {
    for (let attempt = 1; attempt <= ATTEMPTS && isNewest(); attempt++) {
      if (attempt > 1) await pause(clock, retryMs)
      if (!isNewest()) return false
      const done = await apply(visible).catch((error) => {
        console.warn('[app-lock] taskbar:', error)
        return false
      })
      if (done && visible && isNewest()) own(false)
      if (done) return true
    }
    return false
  }

  return {
    hide: () => request(false),
    /** Windows brings the taskbar back above a new window at times. */
    hideLater(callback: () => void, ms = 300): void {
      cancelLater()
      cancelLater = clock.after(ms, () => {
        if (!owned) return
        void request(false)
        callback()
      })
    },
    /** Settles once the taskbar is as it should be, or cannot be had. */
    restore(): Promise<unknown> {
      if (owned) return request(true)
      cancelLater()
      return last
    },
    ownsTaskbar: () => owned,
  }
}

export type TaskbarController = ReturnType<typeof createTaskbarController>

const CLASS = `using System;
using System.Runtime.InteropServices;
public static class ClassroomTaskbar {
  [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern IntPtr FindWindow(string name, string title);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)] static extern IntPtr FindWindowEx(IntPtr parent, IntPtr after, string name, string title);
  [DllImport("user32.dll")] static extern bool ShowWindow(IntPtr window, int command);
  [DllImport("user32.dll")] static extern bool IsWindowVisible(IntPtr window);
  static bool Apply(IntPtr window, int command) {
    ShowWindow(window, command);
    return IsWindowVisible(window) == (command != 0);
  }
  public static bool ApplyToAll(int command) {
    IntPtr primary = FindWindow("Shell_TrayWnd", null);
    bool done = primary != IntPtr.Zero && Apply(primary, command);
    IntPtr other = IntPtr.Zero;
    while ((other = FindWindowEx(IntPtr.Zero, other, "Shell_SecondaryTrayWnd", null)) != IntPtr.Zero) done = Apply(other, command) && done;
    return done;
  }
}`

const script = (visible: boolean) => `
${addClass(CLASS)}
if (-not [ClassroomTaskbar]::ApplyToAll(${visible ? 5 : 0})) { exit 2 }
`

/** True once every taskbar is as wanted. Other systems let a full-screen window cover theirs. */
export const createTaskbarSwitch =
  ({ platform, runCommand }: { platform: NodeJS.Platform; runCommand: RunCommand }) =>
  async (visible: boolean): Promise<boolean> => {
    if (platform !== 'win32') return true
    const { code, errors } = await execPowerShellEncoded(runCommand, script(visible), { timeoutMs: 5000 })
    if (code !== 0) console.warn(`[app-lock] the taskbar was not ${visible ? 'shown' : 'hidden'} (${code}):`, errors.toString())
    return code === 0
  }
