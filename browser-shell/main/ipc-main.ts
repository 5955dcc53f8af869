import { EventEmitter } from 'node:events'
import type * as Electron from 'electron'
import { contentsOf, own, speakingFrame } from './contents'
import { type Offered, refuseUnknown } from './offered'
import { link } from './screen-link'

type Handler = (event: Electron.IpcMainInvokeEvent, ...args: unknown[]) => unknown

class IpcMain extends EventEmitter implements Offered<IpcMain, Electron.IpcMain> {
  [own] = new Map<string, Handler>()
  handle(channel: string, handler: Handler) {
    if (this[own].has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`)
    this[own].set(channel, handler)
  }
  removeHandler(channel: string) {
    this[own].delete(channel)
  }
}

const channels = new IpcMain()
export const ipcMain = refuseUnknown('ipcMain', channels)

function eventOf(window: number, frame: number, address: string) {
  const sender = contentsOf(window)
  const senderFrame = sender && speakingFrame(sender, frame, address)
  // A frame that went away while it spoke is not heard.
  return senderFrame && (refuseUnknown('IpcMainEvent', { sender, senderFrame, frameId: frame }) as unknown as Electron.IpcMainInvokeEvent)
}

link.hear('tell', (window, frame, address, channel, args) => {
  const event = eventOf(window, frame, address)
  if (event) channels.emit(channel, event, ...args)
})

link.hear('ask', async (window, frame, address, call, channel, args) => {
  const event = eventOf(window, frame, address)
  if (!event) return
  try {
    const handler = channels[own].get(channel)
    if (!handler) throw new Error(`No handler registered for '${channel}'`)
    link.tell('answer', frame, call, null, await handler(event, ...args))
  } catch (error) {
    link.tell('answer', frame, call, String(error), null)
  }
})
