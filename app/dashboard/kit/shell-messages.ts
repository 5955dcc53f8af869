import { hearWindow, isHost, postTo } from '../../page-kit/window-messages'
import type { FromTools, ToTools } from '../shared/tool-messages'

/** Hears what the main window's page tells the tool that it shows in a frame; nobody else is heard. Returns its own undo. */
export const hearShell = <Name extends keyof ToTools>(name: Name, hear: (...said: Parameters<ToTools[Name]>) => void) =>
  hearWindow(isHost, name, hear)

/** Tells the main window's page something from the tool that it shows. In a window of its own, a page tells nobody. */
export function tellShell<Name extends keyof FromTools>(name: Name, ...[said]: Parameters<FromTools[Name]>): void {
  if (window.parent !== window) postTo(window.parent, name, said)
}
