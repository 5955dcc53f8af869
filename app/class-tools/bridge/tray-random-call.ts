/*
 * Gives the popup's page its two links to the main process: the roster coming in and drag messages
 * going out.
 */
import { contextBridge, ipcRenderer } from 'electron'
import type { Messages, Pushes } from '../../desktop/shared/channels'
import type { TrayRandomCallBridge } from '../shared/channels'

const ROSTER: keyof Pushes = 'tray-random-call-roster'
const DRAG: keyof Messages = 'tray-random-call-drag'

const bridge: TrayRandomCallBridge = {
  onRoster(callback) {
    // Removes itself before calling back, so each registration takes one roster.
    const listener = (_event: unknown, roster: Parameters<typeof callback>[0]) => {
      ipcRenderer.removeListener(ROSTER, listener)
      callback(roster)
    }
    ipcRenderer.on(ROSTER, listener)
  },
  drag: (payload) => ipcRenderer.send(DRAG, payload),
}

contextBridge.exposeInMainWorld('trayRandomCall', bridge)
