import { accessSync, constants, statSync } from 'node:fs'
import type { BrowserWindow } from 'electron'
import type { Settings } from '../../desktop/main/settings'
import { failure, type Outcome } from '../../desktop/shared/outcome'
import { text } from '../../desktop/shared/read'
import { setting } from '../../desktop/shared/setting'

const fileDownloadPath = setting('fileDownloadPath', text)

/** Where the files of broadcasts are kept: on the desktop, until somebody chooses another folder, and while that is not there. */
export function createDownloadFolder({
  settings,
  desktopFolder,
  openPath,
  askFolder,
}: {
  settings: Settings
  desktopFolder: () => string
  /** Answers the system's reason when the folder could not be opened, else an empty text. */
  openPath: (path: string) => Promise<string>
  /** The folder that the user chooses, or nothing. */
  askFolder: (window: BrowserWindow | null) => Promise<string | undefined>
}) {
  const isFolder = (path: string) => statSync(path, { throwIfNoEntry: false })?.isDirectory() === true

  /** An empty path means the desktop. */
  function set(given: unknown): Outcome {
    const path = text(given)
    if (path && !isFolder(path)) return failure('无效的文件夹路径')
    settings.set(fileDownloadPath, path || desktopFolder())
    return { success: true, message: path ? '文件下载位置设置成功' : '下载位置已重置为桌面' }
  }

  const chosen = () => settings.get(fileDownloadPath) || desktopFolder()

  /** Whether the chosen folder cannot be used now, for example because its USB stick is gone. */
  function isLost(): boolean {
    if (chosen() === desktopFolder()) return false
    try {
      accessSync(chosen(), constants.W_OK)
      return !isFolder(chosen())
    } catch {
      return true
    }
  }

  return {
    /** Where files are kept now. */
    get: () => (isLost() ? desktopFolder() : chosen()),
    /** The folder that was chosen and cannot be had now; empty when all is well. */
    lost: () => (isLost() ? chosen() : ''),
    set,
    async choose(window: BrowserWindow | null): Promise<Outcome> {
      const chosen = await askFolder(window)
      return chosen ? set(chosen) : failure('未选择下载文件夹')
    },
    /** Opens a folder and nothing else, since the system would start a program by the same call. */
    async open(given: unknown): Promise<Outcome> {
      const path = text(given)
      if (!path || !isFolder(path)) return failure('下载路径无效')
      const reason = await openPath(path)
      return reason ? failure(`打开文件夹失败：${reason}`) : { success: true }
    },
  }
}
