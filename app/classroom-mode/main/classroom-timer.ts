import { performance } from 'node:perf_hooks'
import type { BrowserWindow, Rectangle, Screen } from 'electron'
import type { Connection } from '../../connection/main/connection'
import { every } from '../../desktop/main/clock'
import type { Core } from '../../desktop/main/core'
import { createFeatureWindow } from '../../desktop/main/feature-window'
import { whenFullScreenChanges } from '../../desktop/main/full-screen'
import { fromTopFrame } from '../../desktop/main/senders'
import { failure, type Outcome } from '../../desktop/shared/outcome'
import { fields } from '../../desktop/shared/read'
import { screenScale } from '../../desktop/shared/screen-scale'
import type { Widgets } from '../../widgets/main'
import { type ClassroomTimerState, createTimer } from '../shared/classroom-timer'

const SETUP = { width: 860, height: 640, minWidth: 580, minHeight: 460 }
/** Small enough to cover nothing of a session but the time of day. */
const COMPACT = { width: 336, height: 198, margin: 16 }

const LOOK_EVERY_MS = 1000

/** Whoever has not started a countdown by then has left the form open. The widgets that it hides have to be seen again. */
const LONGEST_SETUP_MS = 120_000

/** Shows the class a countdown, on the whole screen, or at its corner while something else is shown. */
export function createClassroomTimer(
  { clock, openPage, placement, announcer, channels, senders, quickActions, stage }: Core,
  {
    connection,
    screen,
    floatingWindows,
  }: {
    connection: Pick<Connection, 'classId' | 'onLogin'>
    screen: Pick<Screen, 'getDisplayMatching' | 'getPrimaryDisplay'>
    floatingWindows: Pick<Widgets['floatingWindows'], 'suppress'>
  },
): void {
  let timer = createTimer(() => performance.now())
  let mode: ClassroomTimerState['mode'] = 'setup'
  let setupBounds: Rectangle | undefined
  let cancelSetup = () => {}
  /** Where the countdown stood before a banner came, and where it has stepped since. */
  let stepped: { from: number; to: number } | undefined

  const timerWindow = createFeatureWindow(() => {
    timer = createTimer(() => performance.now())
    mode = 'setup'
    setupBounds = undefined
    const window = openPage({
      page: 'classroom-timer',
      options: {
        ...placement.fitBusinessWindowOptions(SETUP),
        title: '课堂倒计时',
        frame: false,
        autoHideMenuBar: true,
        backgroundColor: '#11251f',
        webPreferences: { backgroundThrottling: false },
      },
    })
    // The system's own key for leaving the full screen works too.
    whenFullScreenChanges(window, () => {
      if (window.isFullScreen()) return
      if (mode === 'full') mode = 'compact'
      place(window)
      tell()
    })
    window.once('closed', every(clock, LOOK_EVERY_MS, stepBelowBanners))
    window.once('closed', () => {
      mode = 'setup'
      tell()
    })
    return window
  })
  const own = fromTopFrame(timerWindow.current)
  const state = (): ClassroomTimerState => ({ ...timer.snapshot(), mode })
  // The page of a session makes room for the countdown.
  const followers = senders.page('classroom-timer', 'classroom-mode')
  const tell = () => {
    makeRoom()
    announcer.pushToPages(followers, 'classroom-timer-state', state())
  }
  /** Hides the widgets, which would lie over the form or the numbers. */
  function makeRoom(): void {
    cancelSetup()
    const isBeingSet = mode === 'setup' && timerWindow.current() !== null
    floatingWindows.suppress('countdown', mode === 'full')
    floatingWindows.suppress('countdownSetup', isBeingSet)
    if (isBeingSet) cancelSetup = clock.after(LONGEST_SETUP_MS, () => floatingWindows.suppress('countdownSetup', false))
  }

  /**
   * Whether others have to heed the countdown: at the corner only while it runs, and never once its time is up, since nobody may
   * close it.
   */
  function isFollowed(): boolean {
    const { status } = timer.snapshot()
    return mode === 'full' ? status !== 'finished' : mode === 'compact' && status === 'running'
  }
  stage.report(() => (isFollowed() ? [{ kind: 'countdown', origin: 'local', state: 'shown', fillsScreen: mode === 'full' }] : []))

  /** Puts the window in its place. At the corner it stays above whatever the class works in. */
  function place(window: BrowserWindow): void {
    if (window.isFullScreen()) return
    window.setAlwaysOnTop(mode === 'compact')
    if (mode !== 'compact') {
      window.setMinimumSize(Math.min(SETUP.minWidth, setupBounds?.width ?? 0), Math.min(SETUP.minHeight, setupBounds?.height ?? 0))
      if (setupBounds) window.setBounds(setupBounds)
      return
    }
    stepped = undefined
    const { workArea, bounds } = screen.getDisplayMatching(window.getBounds())
    const scale = screenScale(bounds)
    const width = Math.min(Math.round(COMPACT.width * scale), workArea.width)
    const height = Math.min(Math.round(COMPACT.height * scale), workArea.height)
    const margin = Math.min(COMPACT.margin, workArea.width - width)
    window.setMinimumSize(Math.min(260, width), Math.min(150, height))
    window.setBounds({ x: workArea.x + workArea.width - width - margin, y: workArea.y + margin, width, height })
  }

  /** A banner would cover the time that is left. The countdown goes back afterwards, unless somebody has put it elsewhere. */
  function stepBelowBanners(): void {
    const window = timerWindow.current()
    if (!window || mode !== 'compact' || window.isFullScreen()) return
    const { y, ...bounds } = window.getBounds()
    // Banners come only to the primary display.
    if (screen.getDisplayMatching({ y, ...bounds }).id !== screen.getPrimaryDisplay().id) return
    const end = stage.bannersEnd()
    if (y !== stepped?.to) stepped = undefined
    if (y < end) {
      window.setBounds({ ...bounds, y: end + COMPACT.margin })
      stepped = { from: stepped?.from ?? y, to: window.getBounds().y }
    } else if (stepped && stepped.from >= end) {
      window.setBounds({ ...bounds, y: stepped.from })
      stepped = undefined
    }
  }

  function turnTo(next: ClassroomTimerState['mode']): void {
    const window = timerWindow.current()
    if (!window) return
    if (mode === 'setup' && next !== 'setup') setupBounds = window.getBounds()
    mode = next
    if (next === 'full') {
      window.setAlwaysOnTop(false)
      window.setFullScreen(true)
    } else if (window.isFullScreen()) window.setFullScreen(false)
    else place(window)
  }

  function act(given: unknown): Outcome<{ state: ClassroomTimerState }> {
    const { action, compact, enabled } = fields(given)
    if (action === 'close') timerWindow.close()
    else if (action === 'fullscreen') {
      if (timer.snapshot().status !== 'ready') turnTo(enabled === true ? 'full' : 'compact')
    } else {
      const done = timer.act(given)
      if (!done.success) return done
      if (action === 'start') turnTo(compact === true ? 'compact' : 'full')
      if (action === 'settings') turnTo('setup')
    }
    tell()
    return { success: true, state: state() }
  }

  channels.answer('classroom-timer-read', followers, state)
  channels.answer('classroom-timer-action', own, act, () => failure('倒计时窗口已失效'))
  connection.onLogin('left', timerWindow.close)
  quickActions.offer({
    id: 'classTimer',
    label: '课堂倒计时',
    icon: 'timer',
    run() {
      if (connection.classId() === null) return failure('请先登录班级')
      timerWindow.open()
      makeRoom()
      return undefined
    },
  })
}
