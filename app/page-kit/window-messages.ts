import { fields } from '../desktop/shared/read'

// Pages of one window, some of them in frames, have no way into each other but this.

/** Hears what another page says. Returns its own undo. */
export function hearWindow(
  isSpeaker: (source: unknown) => boolean,
  type: string,
  // biome-ignore lint/suspicious/noExplicitAny: whoever hears knows what each message carries.
  hear: (...said: any[]) => void,
): () => void {
  const listener = ({ source, data }: MessageEvent) => {
    if (isSpeaker(source) && fields(data).type === type) hear(data.payload)
  }
  window.addEventListener('message', listener)
  return () => window.removeEventListener('message', listener)
}

/** Whether `source` is the page that has this one in a frame. */
export const isHost = (source: unknown) => window.parent !== window && source === window.parent

/** Pages from files have no origin that could be named. */
export const postTo = (other: Window, type: string, payload: unknown) => other.postMessage({ type, payload }, '*')
