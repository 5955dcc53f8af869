import type { ChildProcess } from 'node:child_process'
import type { Rectangle } from 'electron'
import type { TrayEvent, TrayLook } from './wire'

// What a test does to the PC of a client that it started itself, over the channel to its own child process.

export interface DisplayPlan {
  bounds: Rectangle
  /** Without it: the bounds, less the taskbar on the first display. */
  workArea?: Rectangle
  scaleFactor?: number
}

export interface WindowReport {
  id: number
  /** The page's name, as the screen marks its frame. */
  page: string
  title: string
  loading: boolean
  bounds: Rectangle
  visible: boolean
  minimized: boolean
  maximized: boolean
  fullScreen: boolean
  kiosk: boolean
  focused: boolean
  alwaysOnTop: boolean
}

export interface OpenedThing {
  how: 'openExternal' | 'openPath' | 'showItemInFolder'
  what: string
}

export type PowerEvent = 'suspend' | 'resume' | 'lock-screen' | 'unlock-screen'

/** What a test can ask of the client's process. */
export type Controls = {
  setDisplays(displays: DisplayPlan[]): void
  power(event: PowerEvent): void
  /** An empty list cancels the dialog. */
  answerFileDialog(paths: string[]): void
  crashPage(page: string): void
  takeKeyboard(): void
  windows(): WindowReport[]
  tray(): TrayLook[]
  clickTray(event: TrayEvent): void
  chooseInTray(label: string): void
  opened(): OpenedThing[]
  programs(): number[]
  passTime(ms: number): void
  setClock(ahead: number): void
  windowMessage(page: string, message: number, wParam?: number, lParam?: number): void
  longestBlock(): number
}

export interface ControlCall {
  browserShell: keyof Controls
  call: number
  said: unknown[]
}
export interface ControlAnswer {
  browserShell: true
  call: number
  failure?: string
  value?: unknown
}

let nextCall = 1

function control<Name extends keyof Controls>(name: Name) {
  return (client: ChildProcess, ...said: Parameters<Controls[Name]>): Promise<ReturnType<Controls[Name]>> =>
    new Promise((resolve, reject) => {
      const call = nextCall++
      const hear = (answer: ControlAnswer) => {
        if (answer?.browserShell !== true || answer.call !== call) return
        end()
        if (answer.failure === undefined) resolve(answer.value as ReturnType<Controls[Name]>)
        else reject(new Error(answer.failure))
      }
      const left = () => {
        end()
        reject(new Error(`The client ended before it answered ${name}`))
      }
      const end = () => {
        client.off('message', hear)
        client.off('exit', left)
      }
      client.on('message', hear)
      client.once('exit', left)
      const message: ControlCall = { browserShell: name, call, said }
      client.send(message, (error) => {
        if (!error) return
        end()
        reject(error)
      })
    })
}

/** The classroom's displays, the primary one first. */
export const setDisplays = control('setDisplays')
export const sendPowerEvent = control('power')
/** Answers the open file dialog, or the next one. */
export const answerFileDialog = control('answerFileDialog')
export const crashPage = control('crashPage')
/** Another program takes the keyboard. */
export const takeKeyboard = control('takeKeyboard')
export const listWindows = control('windows')
export const readTray = control('tray')
export const clickTray = control('clickTray')
/** Chooses an entry of the tray's menu by its text. */
export const chooseInTray = control('chooseInTray')
/** What the client wanted to open outside of itself, since its start. */
export const listOpened = control('opened')
/** The process ids of the PC's programs that the client has started, and that still run. */
export const listPrograms = control('programs')
/** Moves the PC's clock on: what falls due meanwhile happens at once. First wait until the client's requests have ended. */
export const passTime = control('passTime')
/**
 * Sets the PC's clock ahead by so many milliseconds, or back by a negative number, as people and time servers do.
 * Nothing falls due by that: timers count the time that really passes.
 */
export const setClock = control('setClock')
/** Sends a window the message of Windows that has this number. */
export const sendWindowMessage = control('windowMessage')
/** The longest time, in milliseconds, for which the client's process was blocked since the last call. The first call begins to measure. */
export const longestBlock = control('longestBlock')
