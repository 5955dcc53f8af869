import { answerTests } from './answer-tests'
import { app } from './app'
import { BrowserView } from './browser-views'
import { allContents, contentsOf } from './contents'
import { dialog } from './dialogs'
import { screen } from './displays'
import { ipcMain } from './ipc-main'
import { powerMonitor, powerSaveBlocker, safeStorage, shell, systemPreferences } from './machine'
import { refuseUnknown } from './offered'
import { desktopCapturer, session } from './session'
import { Menu, MenuItem, Tray } from './tray'
import { BrowserWindow } from './windows'

answerTests()

/** What `require('electron')` gives in the main process. */
export const electron: object = refuseUnknown('electron', {
  app,
  BrowserView,
  BrowserWindow: refuseUnknown('BrowserWindow', BrowserWindow),
  desktopCapturer,
  dialog,
  ipcMain,
  Menu: refuseUnknown('Menu', Menu),
  MenuItem,
  powerMonitor,
  powerSaveBlocker,
  safeStorage,
  screen,
  session,
  shell,
  systemPreferences,
  Tray: refuseUnknown('Tray', Tray),
  webContents: refuseUnknown('webContents', { getAllWebContents: allContents, fromId: contentsOf }),
})
