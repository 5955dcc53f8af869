import type { BrowserWindow, Rectangle, Screen } from 'electron'
import { overlap } from './window-bounds'

export type ConfirmationKind = 'hygiene' | 'attendance'

interface Entry {
  window: BrowserWindow
  /** What the window returns to when nothing else needs its room any more. */
  own?: { bounds: Rectangle; resizable: boolean }
}

/** Less than this part of the screen is no place for a question. */
const LEAST_PART = 0.55

/** Puts the two timed confirmation windows side by side while both are up, and beside what people have sent. */
export function createConfirmationWindowLayout(screen: Pick<Screen, 'getDisplayMatching'>) {
  const registered = new Map<ConfirmationKind, Entry>()
  /** Where messages stand. */
  let taken: readonly Rectangle[] = []
  /** How far down banners reach, which lie above these windows. */
  let top = 0
  let pairArea: Rectangle | undefined

  function arrange(revealing?: BrowserWindow) {
    const isUp = ({ window }: Entry) => !window.isDestroyed() && (window === revealing || (window.isVisible() && !window.isMinimized()))
    const up = (['hygiene', 'attendance'] as const).flatMap((kind) => registered.get(kind) ?? []).filter(isUp)
    for (const entry of registered.values()) if (!up.includes(entry)) giveBack(entry)
    const [left, right] = up
    if (left && right) {
      pairArea ??= areaOf(boundsOf(left.window === revealing ? right : left))
      arrangePair([left, right], besideMessages(pairArea))
      return
    }
    if (pairArea) for (const entry of up) giveBack(entry)
    pairArea = undefined
    if (left) arrangeAlone(left)
  }

  const areaOf = (bounds: Rectangle) => screen.getDisplayMatching(bounds).workArea
  const boundsOf = ({ window, own }: Entry) => own?.bounds ?? window.getBounds()

  function keep(entry: Entry): void {
    entry.own ??= { bounds: entry.window.getBounds(), resizable: entry.window.isResizable() }
  }

  function giveBack(entry: Entry): void {
    const { window, own } = entry
    entry.own = undefined
    if (!own || window.isDestroyed()) return
    window.setResizable(own.resizable)
    window.setBounds(own.bounds)
  }

  function arrangePair(pair: readonly [Entry, Entry], area: Rectangle): void {
    const gap = Math.min(16, Math.floor(area.width / 12))
    const half = Math.floor((area.width - 3 * gap) / 2)
    for (const entry of pair) {
      keep(entry)
      entry.window.setResizable(false)
      const own = boundsOf(entry)
      const width = Math.min(own.width, half)
      const height = Math.min(own.height, area.height)
      const x = entry === pair[0] ? area.x + gap : area.x + area.width - gap - width
      entry.window.setBounds({ x, y: Math.round(area.y + (area.height - height) / 2), width, height })
    }
  }

  /** A message must not lie on the button that the class has to press, nor on a name. */
  function arrangeAlone(entry: Entry): void {
    const own = boundsOf(entry)
    const area = besideMessages(areaOf(own))
    const isBeside = !taken.some((message) => overlap(message, own)) || area.x + area.width >= own.x + own.width
    if (isBeside && own.y >= area.y) {
      giveBack(entry)
      return
    }
    keep(entry)
    const width = isBeside ? own.width : Math.min(own.width, area.width)
    const y = Math.max(own.y, area.y)
    entry.window.setBounds({ x: isBeside ? own.x : area.x + area.width - width, y, width, height: own.y + own.height - y })
  }

  /** Messages stand at the right edge, and banners at the top. */
  function besideMessages(area: Rectangle): Rectangle {
    const width = Math.min(area.width, ...taken.filter((message) => overlap(message, area)).map(({ x }) => x - area.x))
    const height = area.y + area.height - Math.max(area.y, top)
    return {
      ...area,
      ...(width < LEAST_PART * area.width ? {} : { width }),
      ...(height < LEAST_PART * area.height ? {} : { height, y: area.y + area.height - height }),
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
    /** Gives a window its larger bounds, or keeps them for later while others need the room. */
    expand(window: BrowserWindow, bounds: Rectangle) {
      const entry = [...registered.values()].find((one) => one.window === window)
      if (entry?.own) entry.own = { bounds, resizable: true }
      else {
        window.setResizable(true)
        window.setBounds(bounds)
      }
      arrange()
    },
    /** Makes room for the messages on the screen, which now stand at `next`, and for the banners, which end at `nextTop`. */
    makeRoom(next: readonly Rectangle[], nextTop = 0) {
      if (JSON.stringify([next, nextTop]) === JSON.stringify([taken, top])) return
      taken = next
      top = nextTop
      arrange()
    },
  }
}

export type ConfirmationWindowLayout = ReturnType<typeof createConfirmationWindowLayout>
