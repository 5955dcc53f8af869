import type { BrowserWindowConstructorOptions, Rectangle } from 'electron'
import type { Core } from '../../desktop/main/core'
import { bannerHeight } from '../../desktop/shared/banner-height'
import {
  type BroadcastMessage,
  isDailySafetyFullscreenMode,
  isDailySafetyMessage,
  isHeadTeacherMessage,
  isHeadTeacherMessageFullscreenMode,
} from '../shared/broadcast-message'
import { normalizeDailySafetyDisplayData, normalizeHeadTeacherMessageDisplayData } from '../shared/daily-safety-display'
import { broadcastDisplayChannel } from './desktop-broadcast-queue'

/** The page that shows a broadcast. */
export type DisplayPage = 'banner' | 'popup' | 'fullscreen' | 'daily-safety-display'

export interface Screen {
  bounds: Rectangle
  workArea: Rectangle
}

export const fillsScreen = (page: DisplayPage) => page === 'fullscreen' || page === 'daily-safety-display'

/** The page for a message's display mode and kind. */
export function displayPageOf(message: BroadcastMessage): DisplayPage {
  const lane = broadcastDisplayChannel(message)
  if (lane !== 'fullscreen') return lane
  const { displayMode } = message
  const isOfItsOwnKind = isHeadTeacherMessage(message) || isDailySafetyMessage(message)
  const asksForIt = isHeadTeacherMessageFullscreenMode(displayMode) || isDailySafetyFullscreenMode(displayMode)
  return isOfItsOwnKind || asksForIt ? 'daily-safety-display' : 'fullscreen'
}

/** Where a banner stands: below those in the rows before its own. */
export const bannerBounds = ({ bounds, workArea }: Screen, row: number): Rectangle => ({
  x: 0,
  y: row * bannerHeight(bounds),
  width: workArea.width,
  height: bannerHeight(bounds),
})

/** Opens the window of a message, and hands its page the message as soon as that listens. A page that does not come up is closed. */
export function openDisplayWindow(
  { clock, announcer, openPage, debug }: Pick<Core, 'clock' | 'announcer' | 'openPage' | 'debug'>,
  {
    message,
    page,
    place,
    patienceMs,
    whenUp,
    whenWhole,
  }: {
    message: BroadcastMessage
    page: DisplayPage
    place?: Rectangle
    /** How long the page may take. */
    patienceMs: number
    /** The page has its message. */
    whenUp: () => void
    /** All of it is there, its pictures too, or they are too late. */
    whenWhole: () => void
  },
) {
  const window = openPage({
    page,
    uninvited: true,
    layer: page === 'daily-safety-display' ? 'fullscreen' : page,
    // A window that fills the screen is shown only with its words: on a slow PC, an empty one would hide the lesson for a while.
    options: { ...windowOptions(page), ...place, show: !message.bannerRotationReplay && !fillsScreen(page) },
  })
  let isUp = false
  let isWhole = false
  // By now the page's script listens, and the words need not wait for pictures.
  window.webContents.on('dom-ready', () => {
    if (window.isDestroyed()) return
    isUp = true
    sendMessage()
    whenUp()
  })
  window.webContents.once('did-finish-load', noteWhole)
  // When only a picture is late, the class already reads the message.
  const cancelLate = clock.after(patienceMs, () => (isUp ? noteWhole() : fail('load timeout')))
  window.once('closed', cancelLate)

  function noteWhole() {
    cancelLate()
    if (isWhole || window.isDestroyed()) return
    isWhole = true
    whenWhole()
  }

  /** The page would hold its place on the screen for good. */
  function fail(reason: string) {
    if (window.isDestroyed()) return
    console.warn('[broadcast] display failed:', page, reason)
    window.destroy()
  }
  window.webContents.on('did-fail-load', (_event, _code, reason, _address, isMainFrame) => {
    if (isMainFrame) fail(reason)
  })
  window.webContents.on('render-process-gone', (_event, { reason }) => fail(reason))
  if (debug) {
    window.webContents.on('console-message', (_event, level, text, line, source) =>
      console.log(`[${page}][renderer:${level}]`, text, `${source}:${line}`),
    )
  }

  function sendMessage() {
    if (page !== 'daily-safety-display') return announcer.pushToWindow(window, `${page}-data`, message)
    const normalize = isHeadTeacherMessage(message) ? normalizeHeadTeacherMessageDisplayData : normalizeDailySafetyDisplayData
    announcer.pushToWindow(window, 'daily-safety-display-data', normalize(message))
  }

  let told = ''
  return {
    window,
    /** Tells the page when its message leaves, by the steady clock, and how many wait. While its time stands still it is told anew, so that its seconds do too. */
    tellEnd(endsAt: number, waiting: number): void {
      const now = `${endsAt} ${waiting}`
      if (told === now) return
      told = now
      const leftMs = endsAt - clock.steadyNow()
      if (page === 'daily-safety-display') announcer.pushToWindow(window, 'broadcast-display-deadline', clock.now() + leftMs)
      else announcer.pushToWindow(window, 'broadcast-close-countdown', { seconds: Math.ceil(leftMs / 1000), waiting })
    },
  }
}

export type OpenDisplay = ReturnType<typeof openDisplayWindow>

function windowOptions(page: DisplayPage): BrowserWindowConstructorOptions {
  const common: BrowserWindowConstructorOptions = {
    frame: false,
    alwaysOnTop: true,
    webPreferences: {
      // Countdowns and sound go on in a window that nobody looks at, and sound starts without a click.
      backgroundThrottling: false,
      autoplayPolicy: 'no-user-gesture-required',
      defaultFontFamily: { standard: 'Microsoft YaHei' },
    },
  }
  if (!fillsScreen(page)) return { ...common, transparent: true, skipTaskbar: true, resizable: false }
  // A white screen until the page paints would dazzle the class.
  return { ...common, backgroundColor: '#10352a' }
}
