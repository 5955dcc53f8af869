import { type Fields, fields } from '../desktop/shared/read'

/** Hears what the main window's page tells the tool that it shows in a frame; nobody else is heard. Returns its own undo. */
export function hearShell(type: string, hear: (payload: Fields) => void): () => void {
  const listener = ({ source, data }: MessageEvent) => {
    if (window.parent === window || source !== window.parent) return
    const message = fields(data)
    if (message.type === type) hear(fields(message.payload))
  }
  window.addEventListener('message', listener)
  return () => window.removeEventListener('message', listener)
}

/** Tells the main window's page something from the tool that it shows. */
export function tellShell(type: string, payload: unknown): void {
  // Pages from files have no origin that could be named.
  if (window.parent !== window) window.parent.postMessage({ type, payload }, '*')
}
