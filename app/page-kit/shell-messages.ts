import type { FromTools, ToTools } from '../dashboard/shared/tool-messages'
import { fields } from '../desktop/shared/read'

/** Hears what the main window's page tells the tool that it shows in a frame; nobody else is heard. Returns its own undo. */
export const hearShell = <Name extends keyof ToTools>(name: Name, hear: (...said: Parameters<ToTools[Name]>) => void) =>
  hearWindow((source) => window.parent !== window && source === window.parent, name, hear)

/** Tells the main window's page something from the tool that it shows. In a window of its own, a page tells nobody. */
export function tellShell<Name extends keyof FromTools>(name: Name, ...[said]: Parameters<FromTools[Name]>): void {
  if (window.parent !== window) postTo(window.parent, name, said)
}

/** The way between the main window's page and its tools. */
export function hearWindow(
  isSpeaker: (source: unknown) => boolean,
  type: string,
  // biome-ignore lint/suspicious/noExplicitAny: the maps of messages say what each one carries.
  hear: (...said: any[]) => void,
): () => void {
  const listener = ({ source, data }: MessageEvent) => {
    if (isSpeaker(source) && fields(data).type === type) hear(data.payload)
  }
  window.addEventListener('message', listener)
  return () => window.removeEventListener('message', listener)
}

/** Pages from files have no origin that could be named. */
export const postTo = (other: Window, type: string, payload: unknown) => other.postMessage({ type, payload }, '*')
