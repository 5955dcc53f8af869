import { join } from 'node:path'
import { app, BrowserWindow } from 'electron'
import type { Core } from '../../desktop/main/core'
import { readJson, writeJson } from '../../desktop/main/files'
import { applyClientInterfaceFont } from '../../desktop/main/interface-zoom'
import { fields } from '../../desktop/shared/read'
import { DISPLAY_FONT_DEFAULTS, type DisplayPreferences, normalizeDisplayPreferences } from '../shared/display-preferences'

/** Keeps how large texts are on this PC, in every window. A damaged file is read like a missing one: everybody can set the sizes again. */
export function displayPreferencesChannels({ userData, channels, senders, announcer }: Core): void {
  const file = join(userData, 'display-preferences.json')
  const read = (): DisplayPreferences => normalizeDisplayPreferences(readJson(file))
  const scale = (window: BrowserWindow) => applyClientInterfaceFont(window, read())

  app.on('browser-window-created', (_event, window) => window.webContents.on('did-finish-load', () => scale(window)))
  channels.answer('get-display-preferences', senders.anyPage, read)
  channels.answer('get-display-font-defaults', senders.anyPage, () => DISPLAY_FONT_DEFAULTS)
  // The seating plan has the switch for the random call's sound.
  channels.answer('save-display-preferences', senders.page('settings', 'seat-display'), (changes) => {
    const saved = normalizeDisplayPreferences({ ...read(), ...fields(changes) })
    writeJson(file, saved)
    announcer.pushToEveryWindow('display-preferences-updated', saved)
    BrowserWindow.getAllWindows().forEach(scale)
    return saved
  })
}
