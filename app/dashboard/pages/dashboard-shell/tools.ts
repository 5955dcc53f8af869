import { hearWindow } from '../../../page-kit/window-messages'
import type { FromTools } from '../../shared/tool-messages'

/** Hears what the tools in the main window's frames say; nobody else is heard. */
export const hearTools = <Name extends keyof FromTools>(name: Name, hear: (...said: Parameters<FromTools[Name]>) => void) =>
  hearWindow((source) => [...document.querySelectorAll('iframe')].some(({ contentWindow }) => contentWindow === source), name, hear)
