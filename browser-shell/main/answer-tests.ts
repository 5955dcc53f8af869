import type { ControlAnswer, ControlCall, Controls } from '../control'
import type { MenuEntry } from '../wire'
import { app } from './app'
import { allContents, crashContents, own, pageName } from './contents'
import { leaveKeyboard } from './desk'
import { answerFileDialog } from './dialogs'
import { planDisplays } from './displays'
import { opened, powerMonitor } from './machine'
import { running } from './played-programs'
import { link } from './screen-link'
import { clockAhead, longestBlock, passTime, setClock } from './time'
import { chooseInTray, trayEvent, trayLooks } from './tray'
import { BrowserWindow } from './windows'

const controls: Controls = {
  setDisplays: planDisplays,
  power: (event) => void powerMonitor.emit(event),
  answerFileDialog,
  crashPage(page) {
    const contents = allContents().find((contents) => pageName(contents.getURL()) === page)
    if (!contents) throw new Error(`Nothing shows ${page}`)
    crashContents(contents)
  },
  takeKeyboard: leaveKeyboard,
  windowMessage(page, message, wParam = 0, lParam = 0) {
    const hook = windowWith(page)[own].hooks.get(message)
    if (!hook) throw new Error(`The window of ${page} does not listen to message ${message}`)
    hook(wordOf(wParam), wordOf(lParam))
  },
  windows: () =>
    BrowserWindow.getAllWindows().map((window) => ({
      id: window.id,
      page: pageName(window.webContents.getURL()),
      title: window.getTitle(),
      loading: window.webContents.isLoadingMainFrame(),
      bounds: window.getBounds(),
      visible: window.isVisible(),
      minimized: window.isMinimized(),
      maximized: window.isMaximized(),
      fullScreen: window.isFullScreen(),
      kiosk: window.isKiosk(),
      focused: window.isFocused(),
      alwaysOnTop: window.isAlwaysOnTop(),
    })),
  tray: trayLooks,
  clickTray: (event) => trayEvent(theTray().id, event),
  chooseInTray(label) {
    const all = (entries: MenuEntry[]): MenuEntry[] => entries.flatMap((entry) => [entry, ...all(entry.entries)])
    const tray = theTray()
    const entry = all(tray.menu ?? []).find((entry) => entry.label === label)
    if (!entry) throw new Error(`The tray's menu has no ${label}`)
    chooseInTray(tray.id, entry.path)
  },
  opened: () => opened,
  programs: () => [...running],
  passTime(ms) {
    // Pages get the new time first, since they hear of what falls due before `passTime` has ended.
    tellClock(ms)
    passTime(ms)
    tellClock()
  },
  setClock(ahead) {
    setClock(ahead)
    tellClock()
  },
  longestBlock,
}

function windowWith(page: string) {
  const window = BrowserWindow.getAllWindows().find(({ webContents }) => pageName(webContents.getURL()) === page)
  if (!window) throw new Error(`No window shows ${page}`)
  return window
}

/** A number in a message of Windows, as wide as on a 64-bit system. */
function wordOf(value: number) {
  const word = Buffer.alloc(8)
  word.writeBigInt64LE(BigInt(value))
  return word
}

const tellClock = (soon = 0) => link.tell('clock', clockAhead() + soon)
link.hear('hello', () => tellClock())

function theTray() {
  const [tray] = trayLooks()
  if (!tray) throw new Error('No tray')
  return tray
}

/** Only the process that started the client can speak here. */
export function answerTests() {
  if (!process.send) return
  process.on('message', (message: ControlCall) => {
    if (!message?.browserShell) return
    const answer: ControlAnswer = { browserShell: true, call: message.call }
    try {
      answer.value = (controls[message.browserShell] as (...said: unknown[]) => unknown)(...message.said)
    } catch (error) {
      answer.failure = error instanceof Error ? error.message : String(error)
    }
    process.send?.(answer)
  })
  // Nothing stays behind when whoever started the client is gone.
  process.on('disconnect', () => app.exit(0))
}
