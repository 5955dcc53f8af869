import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { FileActionResult, FileReference } from '../shared/channels'
import { isPictureName, safeFileName } from '../shared/file-name'

/** Opens a saved file: pictures in the client's own viewer, the rest with the program that it belongs to. */
export function createOpenFile({
  platform,
  desktopFolder,
  openPath,
  showItemInFolder,
  createImageViewerWindow,
}: {
  platform: NodeJS.Platform
  desktopFolder: () => string
  /** Answers the system's reason when it could not. */
  openPath: (path: string) => Promise<string>
  showItemInFolder: (path: string) => void
  createImageViewerWindow: (path: string) => void
}) {
  return async ({ fileName, filePath }: FileReference): Promise<FileActionResult> => {
    const name = safeFileName(fileName, platform)
    const path = filePath || (name && join(desktopFolder(), name))
    if (!path || !existsSync(path)) return { status: 'error', message: '文件不存在，可能已被移动或删除' }
    if (isPictureName(path)) {
      createImageViewerWindow(path)
      return { status: 'success', message: '图片已在查看器中打开' }
    }
    try {
      const reason = await openPath(path)
      return reason ? { status: 'error', message: `打开文件失败：${reason}` } : { status: 'success', message: '已打开' }
    } catch (error) {
      showItemInFolder(path)
      return { status: 'error', message: `打开文件时发生错误：${(error as Error).message}` }
    }
  }
}
