import { contextBridge, ipcRenderer } from 'electron'
import type { Messages, Pushes } from '../../desktop/shared/channels'
import type { EdgeShortcutsBridge } from '../shared/channels'

const STATE: keyof Pushes = 'edge-shortcuts-state'

const teller =
  <Name extends keyof Messages>(name: Name) =>
  (...said: Parameters<Messages[Name]>) =>
    ipcRenderer.send(name, ...said)

const bridge: EdgeShortcutsBridge = {
  onState: (hear) => void ipcRenderer.on(STATE, (_event, state) => hear(state)),
  ready: teller('edge-shortcuts-ready'),
  toggle: teller('edge-shortcuts-toggle'),
  collapse: teller('edge-shortcuts-collapse'),
  close: teller('edge-shortcuts-close'),
  pin: teller('edge-shortcuts-pin'),
  readingMenu: teller('edge-shortcuts-reading-menu'),
  customize: teller('edge-shortcuts-customize'),
  wallpaper: teller('edge-shortcuts-wallpaper'),
  saveItems: teller('edge-shortcuts-save-items'),
  action: teller('edge-shortcuts-action'),
  activity: teller('edge-shortcuts-activity'),
  drag: teller('edge-shortcuts-drag'),
  setIgnoreMouse: teller('edge-shortcuts-ignore-mouse'),
}

contextBridge.exposeInMainWorld('edgeShortcuts', bridge)
