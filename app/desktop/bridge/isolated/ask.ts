import { ipcRenderer } from 'electron'
import type { Messages, Pushes, Requests } from '../../shared/channels'

// What bridges of isolated pages are made of: each member stands for one channel.

export const asker =
  <Name extends keyof Requests>(name: Name) =>
  (...said: Parameters<Requests[Name]>): Promise<ReturnType<Requests[Name]>> =>
    ipcRenderer.invoke(name, ...said)

export const teller =
  <Name extends keyof Messages>(name: Name) =>
  (...said: Parameters<Messages[Name]>): void =>
    ipcRenderer.send(name, ...said)

/** Makes a member of a bridge that takes a listener and returns what ends the listening. */
export const hearer =
  <Name extends keyof Pushes>(name: Name) =>
  (hear: (...news: Parameters<Pushes[Name]>) => void) => {
    const listener = (_event: unknown, ...news: unknown[]) => hear(...(news as Parameters<Pushes[Name]>))
    ipcRenderer.on(name, listener)
    return () => void ipcRenderer.removeListener(name, listener)
  }
