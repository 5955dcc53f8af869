import type { BrowserWindow, IpcMain, IpcMainEvent, IpcMainInvokeEvent, WebContents } from 'electron'
import type { Messages, Pushes, Requests } from '../shared/channels'

/** Who sent a message: the very frame, not only its window. */
export interface Speaker {
  /** The address of the frame that spoke. */
  url: string
  isTopFrame: boolean
  contents: WebContents
  /** Null when the window is gone, or the page is an embedded view. */
  window: BrowserWindow | null
  /** Announces something to that frame alone. */
  reply<Name extends keyof Pushes>(name: Name, ...news: Parameters<Pushes[Name]>): void
}

/** Decides whether a frame may use a channel. */
export type Sender = (speaker: Speaker) => boolean

type Said<Channel> = Channel extends (said: infer Value) => unknown ? Value : undefined
type Answer<Channel> = Channel extends (...said: never[]) => infer Value ? Value | Promise<Value> : never

/** The only way from pages to the main process. Nobody is heard without a sender test. */
export interface Channels {
  /** A refused page's request fails with the text `refusal`, or gets what `refusal` returns. */
  answer<Name extends keyof Requests>(
    name: Name,
    from: Sender,
    answer: (said: Said<Requests[Name]>, speaker: Speaker) => Answer<Requests[Name]>,
    refusal?: string | (() => Answer<Requests[Name]>),
  ): void
  /** A message from any other page is dropped. Returns its own undo, for channels tied to one window's life. */
  hear<Name extends keyof Messages>(
    name: Name,
    from: Sender,
    hear: (said: Said<Messages[Name]>, speaker: Speaker) => void | Promise<void>,
  ): () => void
}

export function createChannels({
  ipcMain,
  windowOf,
}: {
  ipcMain: Pick<IpcMain, 'handle' | 'on' | 'removeListener'>
  windowOf: (contents: WebContents) => BrowserWindow | null
}): Channels {
  function speakerOf(event: IpcMainEvent | IpcMainInvokeEvent): Speaker {
    const { sender, senderFrame } = event
    return {
      url: senderFrame?.url || sender.getURL(),
      isTopFrame: !senderFrame || senderFrame === sender.mainFrame,
      contents: sender,
      window: windowOf(sender),
      reply(name, ...news) {
        if (sender.isDestroyed()) return
        try {
          if (senderFrame) senderFrame.send(name, ...news)
          else sender.send(name, ...news)
        } catch (error) {
          // The page was left or has ended meanwhile; what it had asked for goes on.
          console.warn(`[channels] ${name} reached nobody:`, error)
        }
      },
    }
  }

  return {
    answer(name, from, answer, refusal = '此页面不能使用该功能') {
      ipcMain.handle(name, (event, said) => {
        const speaker = speakerOf(event)
        if (from(speaker)) return answer(said, speaker)
        if (typeof refusal === 'string') throw new Error(refusal)
        return refusal()
      })
    },
    hear(name, from, hear) {
      const listener = (event: IpcMainEvent, said: Said<Messages[typeof name]>) => {
        const speaker = speakerOf(event)
        if (!from(speaker)) return
        // A failing listener must neither end the process nor starve the ones after it.
        Promise.resolve()
          .then(() => hear(said, speaker))
          .catch((error) => console.error(`[channels] ${name}:`, error))
      }
      ipcMain.on(name, listener)
      return () => void ipcMain.removeListener(name, listener)
    },
  }
}
