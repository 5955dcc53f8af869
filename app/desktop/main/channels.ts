import type { BrowserWindow, IpcMain, IpcMainEvent, IpcMainInvokeEvent, WebContents, WebFrameMain } from 'electron'
import type { Messages, Pushes, Requests } from '../shared/channels'

/** Who sent a message: the very frame, not only its window. */
export interface Speaker {
  /** The address of the frame that spoke. */
  url: string
  isTopFrame: boolean
  /** Null when it has gone meanwhile. */
  frame: WebFrameMain | null
  contents: WebContents
  /** Null when the window is gone, or the page is an embedded view. */
  window: BrowserWindow | null
  /** Announces something to that frame alone. */
  reply<Name extends keyof Pushes>(name: Name, ...news: Parameters<Pushes[Name]>): void
}

/** Decides whether a frame may say something on a channel. */
export type Sender = (speaker: Speaker, said?: unknown) => boolean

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
  /** A message from any other page is dropped. Returns what ends the listening, for channels tied to one window's life. */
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
      frame: senderFrame ?? null,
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

  const refused = new Set<string>()
  /** Once for each page: one that asks again and again must not fill the log. */
  function noteRefusal(name: string, { url }: Speaker): void {
    const note = `${url.replace(/[?#].*$/, '').replace(/^.*\//, '') || 'a page without an address'} may not use ${name}`
    if (refused.has(note)) return
    refused.add(note)
    console.warn('[channels]', note)
  }

  return {
    answer(name, from, answer, refusal = '此页面不能使用该功能') {
      ipcMain.handle(name, (event, said) => {
        const speaker = speakerOf(event)
        if (from(speaker, said)) return answer(said, speaker)
        noteRefusal(name, speaker)
        if (typeof refusal === 'string') throw new Error(refusal)
        return refusal()
      })
    },
    hear(name, from, hear) {
      const listener = (event: IpcMainEvent, said: Said<Messages[typeof name]>) => {
        const speaker = speakerOf(event)
        if (!from(speaker, said)) return noteRefusal(name, speaker)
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
