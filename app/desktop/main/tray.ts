import { join } from 'node:path'
import { Menu, Tray } from 'electron'
import type { QuickActions } from './quick-actions'

export interface TrayNeeds {
  appFolder: string
  displayName: string
  quickActions: QuickActions
  showMainWindow: () => void
  /** The menu's entry leaves the welcome page free to put the window away again; a click on the icon does not. */
  showMainWindowUnlocked: () => void
  quit: () => void
}

/** The icon in the tray, by which people reach the client while the main window is away. */
export function createTray(needs: TrayNeeds) {
  let tray: Tray | null = null

  function menu() {
    const offered = needs.quickActions
      .all()
      .filter(({ trayPlace }) => trayPlace !== undefined)
      .sort((one, other) => Number(one.trayPlace) - Number(other.trayPlace))
    return Menu.buildFromTemplate([
      { label: '显示主窗口', click: needs.showMainWindowUnlocked },
      ...offered.map(({ id, label }) => ({ label, click: () => void needs.quickActions.run(id) })),
      { type: 'separator' as const },
      { label: '退出程序', click: needs.quit },
    ])
  }

  return {
    /** Makes the tray anew with each main window. When that fails, the old one stays, or the client runs without a tray. */
    renew() {
      try {
        const next = new Tray(join(needs.appFolder, 'assets', 'logo-rounded.png'))
        tray?.destroy()
        tray = next
        tray.setToolTip(needs.displayName)
        tray.setContextMenu(menu())
        tray.on('click', needs.showMainWindow)
        tray.on('double-click', needs.showMainWindow)
      } catch (error) {
        console.error('[tray]', error)
      }
    },
    balloon(content: string) {
      if (tray && !tray.isDestroyed()) tray.displayBalloon({ title: needs.displayName, content, iconType: 'info' })
    },
  }
}
