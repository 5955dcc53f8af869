import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { Menu, Tray } from 'electron'

export interface TrayNeeds {
  appFolder: string
  displayName: string
  showMainWindow: () => void
  /** The menu's entry leaves the welcome page free to put the window away again; a click on the icon does not. */
  showMainWindowUnlocked: () => void
  randomCall: () => void
  showAiIcon: () => void
  quit: () => void
}

/** The client's permanent handle while the main window is away. */
export function createTray(needs: TrayNeeds) {
  let tray: Tray | null = null

  function menu() {
    return Menu.buildFromTemplate([
      { label: '显示主窗口', click: needs.showMainWindowUnlocked },
      { label: '随机点名', click: needs.randomCall },
      { label: '显示 AI 助手入口', click: needs.showAiIcon },
      { type: 'separator' as const },
      { label: '退出程序', click: needs.quit },
    ])
  }

  return {
    /** Each new main window comes with a fresh tray. Without one the client still runs. */
    renew() {
      try {
        tray?.destroy()
        tray = null
        const icon = join(needs.appFolder, 'assets', 'logo-rounded.png')
        if (!existsSync(icon)) return console.error('[tray] no icon at', icon)
        tray = new Tray(icon)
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
