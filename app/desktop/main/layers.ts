import type { BrowserWindow } from 'electron'

/** What stands above all other windows, each above those before it. */
const LAYERS = ['quiz', 'lock', 'message', 'call', 'shutdown'] as const

export type Layer = (typeof LAYERS)[number]

/** Calls that raise a window without an event when it has the keyboard, or that level, already. */
const RAISING = ['moveTop', 'focus', 'setAlwaysOnTop'] as const

/** Windows puts these above its taskbar, and with it above all other windows that are always on top. */
const ABOVE_TASKBAR = ['pop-up-menu', 'screen-saver']

type Layered = Pick<
  BrowserWindow,
  (typeof RAISING)[number] | 'isDestroyed' | 'isVisible' | 'isMinimized' | 'isAlwaysOnTop' | 'getBounds'
> & {
  on(event: 'show' | 'focus' | 'restore', happened: () => void): unknown
  once(event: 'closed', happened: () => void): unknown
}

interface Standing {
  layer?: Layer
  isAboveTaskbar?: boolean
  raise: () => void
}

const isUp = (window: Layered) => !window.isDestroyed() && window.isVisible() && !window.isMinimized()
const rankOf = (layer: Layer | undefined) => (layer ? LAYERS.indexOf(layer) : -1)

/**
 * Keeps the windows in their order, whichever of them somebody touches or opens: a phone that rings stays above the next
 * message, and while the PC is locked only what people send or what concerns the PC itself is seen.
 */
export function createLayers() {
  /** As they stand, from the lowest on. */
  const windows = new Map<Layered, Standing>()
  const heightOf = (window: Layered) => (window.isAlwaysOnTop() ? (windows.get(window)?.isAboveTaskbar ? 2 : 1) : 0)

  function keepOrder(raised: Layered): void {
    const own = windows.get(raised)
    if (!own) return
    const noteRaised = (window: Layered, is: Standing) => {
      windows.delete(window)
      windows.set(window, is)
    }
    noteRaised(raised, own)
    const isLocked = [...windows.values()].some(({ layer }) => layer === 'lock')
    // Messages do not cover what somebody opens above them, but for the lock.
    const lowest = own.layer ? rankOf(own.layer) + 1 : rankOf(isLocked ? 'lock' : 'call')
    // A closing window hands the focus on before its event `closed`.
    const above = [...windows].filter(([window, { layer }]) => layer && rankOf(layer) >= lowest && !window.isDestroyed())
    above.sort(([, one], [, other]) => rankOf(one.layer) - rankOf(other.layer))
    for (const [window, is] of above) {
      noteRaised(window, is)
      if (isUp(window)) is.raise()
    }
  }

  /** The windows that may cover this one, from the lowest on. */
  function seenAbove(window: Layered): readonly Layered[] {
    const all = [...windows.keys()]
    const higher = all.slice(all.indexOf(window) + 1)
    const height = heightOf(window)
    return all.filter((other) => isUp(other) && (heightOf(other) === height ? higher.includes(other) : heightOf(other) > height))
  }

  return {
    /** Call for each window of the client, before anybody raises it. */
    watch(window: Layered): void {
      const own: Standing = { raise: window.moveTop.bind(window) }
      windows.set(window, own)
      for (const name of RAISING) {
        const act: (...how: never[]) => void = window[name].bind(window)
        window[name] = (...how: never[]) => {
          act(...how)
          if (name === 'setAlwaysOnTop') own.isAboveTaskbar = ABOVE_TASKBAR.includes(how[1] ?? '')
          if (isUp(window)) keepOrder(window)
        }
      }
      for (const event of ['show', 'focus', 'restore'] as const) window.on(event, () => keepOrder(window))
      window.once('closed', () => windows.delete(window))
    },
    /**
     * Slides lie above all others once they are touched, whatever the system says of these. This puts a window above them
     * again, and with it what stands above it.
     */
    holdUp(window: Layered): void {
      const all = [...windows]
      for (const [one, { raise }] of all.slice(all.findIndex(([one]) => one === window))) if (isUp(one) && one.isAlwaysOnTop()) raise()
    },
    isAbove: (window: Layered, layer: Layer) => rankOf(windows.get(window)?.layer) > rankOf(layer),
    seenAbove,
    /** Returns what brings those above a window again that are above it now. */
    rememberAbove(window: Layered): () => void {
      const above = seenAbove(window)
      return () => {
        for (const one of above) if (isUp(one)) one.moveTop()
      }
    },
    /** Gives a window its layer, or lets it go back among the others. It has to be one that is always on top. */
    put(window: Layered, layer: Layer | undefined): void {
      const own = windows.get(window)
      if (!own) return
      own.layer = layer
      keepOrder(window)
    },
    /**
     * For a dialog of the system, which leads to all folders of the PC: when a lock comes meanwhile, it covers the window
     * that waits for the answer, and the dialog with it.
     */
    async waitBelowLock<Answer>(window: Layered, answer: Promise<Answer>): Promise<Answer> {
      const own = windows.get(window)
      const { layer } = own ?? {}
      if (!own || !layer) return answer
      own.layer = undefined
      try {
        return await answer
      } finally {
        own.layer = layer
        if (isUp(window)) window.moveTop()
      }
    },
  }
}

export type Layers = ReturnType<typeof createLayers>
