import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { BrowserWindow, Dialog } from 'electron'
import type { AppBranding } from '../shared/desktop-channels'
import { fields, text } from '../shared/read'
import { watchClassroomAudioEnabled } from '../shared/settings'
import type { Core } from './core'
import type { MainWindowControl } from './main-window'
import { BUTTON_CANCEL, BUTTON_OK } from './runtime-identity'

/** What any page may do with its own window, and with the main one. */
export function windowChannels({
  core: { channels, senders, settings, announcer, windowTitles, debug, platform, appFolder, letMouseThrough },
  mainWindow,
  branding,
  dialog,
}: {
  core: Core
  mainWindow: MainWindowControl
  branding: AppBranding
  dialog: Pick<Dialog, 'showMessageBox'>
}): void {
  const { anyPage } = senders
  channels.answer('get-app-branding', anyPage, () => ({ ...branding, platform, arch: process.arch }))
  channels.answer('get-typesetter-url', anyPage, () => pathToFileURL(join(appFolder, 'assets', 'typesetter.js')).href)
  channels.hear('log', anyPage, (value) => {
    if (debug) console.log('[renderer log]', value)
  })

  channels.hear('minimize-window', anyPage, (_, { window }) => window?.minimize())
  channels.hear('set-ignore-mouse-events', anyPage, (ignore, { window }) => void (window && letMouseThrough(window, !!ignore)))
  channels.answer('show-app-confirm-dialog', anyPage, async (asked, { window }) => {
    const { title, message, detail } = fields(asked)
    const question = {
      type: 'question' as const,
      buttons: [BUTTON_OK, BUTTON_CANCEL],
      defaultId: 0,
      cancelId: 1,
      noLink: true,
      title: text(title) || windowTitles.main,
      message: text(message) || '请确认',
      detail: text(detail),
    }
    try {
      return (await (window ? dialog.showMessageBox(window, question) : dialog.showMessageBox(question))).response === 0
    } catch (error) {
      console.error('[windows] question not shown:', error)
      return false
    }
  })

  channels.hear('page-used', anyPage, (_, { window }) => {
    if (window && window === mainWindow.current()) mainWindow.noteUse()
  })
  channels.hear('minimize-to-floating', anyPage, () => void mainWindow.hideMainWindowAndRestoreFloating())
  channels.hear('show-main-window', anyPage, () => void mainWindow.showMainWindowAndHideFloating())
  channels.answer('get-dashboard-window-visibility-state', anyPage, mainWindow.visibility)
  channels.answer('set-dashboard-welcome-auto-visibility', anyPage, (asked) => {
    try {
      return mainWindow.setWelcomeAutoVisibility(fields(asked))
    } catch (error) {
      return { success: false, reason: (error instanceof Error && error.message) || 'unknown-error' }
    }
  })
  channels.answer('v2-watch-audio-get', anyPage, () => settings.get(watchClassroomAudioEnabled))
  channels.answer('v2-watch-audio-set', anyPage, (asked) => {
    const enabled = asked === true
    settings.set(watchClassroomAudioEnabled, enabled)
    announcer.pushToEveryWindow('v2-watch-audio-enabled', enabled)
    return { success: true, enabled }
  })
}

/** Switches off the keys of the developer tools, which have no place in front of a class. */
export function blockDeveloperTools({ webContents }: BrowserWindow): void {
  webContents.on('before-input-event', (event, { type, key, control, shift }) => {
    if (type === 'keyDown' && (key === 'F12' || (control && shift && /^[ijc]$/i.test(key)))) event.preventDefault()
  })
}
