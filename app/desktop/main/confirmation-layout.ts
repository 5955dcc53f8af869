import type { BrowserWindow, Rectangle, Screen } from 'electron'

export type ConfirmationKind = 'hygiene' | 'attendance'

interface Entry {
  window: BrowserWindow
  /** What the window returns to when the pair breaks up. */
  own?: { bounds: Rectangle; resizable: boolean }
}

/** Puts the two timed confirmation windows side by side while both are up. */
export function createConfirmationWindowLayout(screen: Pick<Screen, 'getDisplayMatching'>) {
  const registered = new Map<ConfirmationKind, Entry>()
  let pair: { hygiene: Entry; attendance: Entry; area: Rectangle } | null = null

  function arrange(revealing?: BrowserWindow) {
    const isUp = ({ window }: Entry) => !window.isDestroyed() && (window === revealing || (window.isVisible() && !window.isMinimized()))
    const hygiene = registered.get('hygiene')
    const attendance = registered.get('attendance')
    if (!hygiene || !attendance || !isUp(hygiene) || !isUp(attendance)) return breakUp()
    // One of the windows was replaced by a new one.
    if (pair && (pair.hygiene !== hygiene || pair.attendance !== attendance)) breakUp()
    if (!pair) {
      const anchor = hygiene.window === revealing ? attendance : hygiene
      pair = { hygiene, attendance, area: screen.getDisplayMatching(anchor.window.getBounds()).workArea }
      for (const entry of [hygiene, attendance]) {
        entry.own = { bounds: entry.window.getBounds(), resizable: entry.window.isResizable() }
        entry.window.setResizable(false)
      }
    }

    const { area } = pair
    const gap = Math.min(16, Math.floor(area.width / 12))
    const half = Math.floor((area.width - 3 * gap) / 2)
    for (const entry of [hygiene, attendance]) {
      const own = entry.own?.bounds ?? entry.window.getBounds()
      const width = Math.min(own.width, half)
      const height = Math.min(own.height, area.height)
      const x = entry === hygiene ? area.x + gap : area.x + area.width - gap - width
      entry.window.setBounds({ x, y: Math.round(area.y + (area.height - height) / 2), width, height })
    }
  }

  function breakUp() {
    if (!pair) return
    const { hygiene, attendance } = pair
    pair = null
    for (const { window, own } of [hygiene, attendance]) {
      if (!own || window.isDestroyed()) continue
      window.setResizable(own.resizable)
      window.setBounds(own.bounds)
    }
  }

  return {
    register(kind: ConfirmationKind, window: BrowserWindow) {
      const entry: Entry = { window }
      registered.set(kind, entry)
      const rearrange = () => arrange()
      window.on('show', rearrange).on('hide', rearrange).on('minimize', rearrange).on('restore', rearrange)
      window.once('closed', () => {
        if (registered.get(kind) === entry) registered.delete(kind)
        arrange()
      })
    },
    /** Lays the pair out before the window comes up, so that nothing jumps. */
    show(window: BrowserWindow) {
      arrange(window)
      window.show()
    },
    /** Gives a window its larger form; in a pair it takes that when the other one is gone. */
    expand(window: BrowserWindow, bounds: Rectangle) {
      const entry = pair && [pair.hygiene, pair.attendance].find((one) => one.window === window)
      if (entry) {
        entry.own = { bounds, resizable: true }
        arrange()
      } else {
        window.setResizable(true)
        window.setBounds(bounds)
      }
    },
  }
}

export type ConfirmationWindowLayout = ReturnType<typeof createConfirmationWindowLayout>
