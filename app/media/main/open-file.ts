import { text } from '../../desktop/shared/read'
import type { FileActionResult } from '../shared/channels'
import { isPictureName } from '../shared/file-name'

const GONE: FileActionResult = { status: 'error', message: '文件不存在，可能已被移动或删除' }
const LOCKED: FileActionResult = { status: 'error', message: '电脑已锁定，解锁后再打开' }

export function createOpenFile({
  find,
  openPath,
  showItemInFolder,
  createImageViewerWindow,
  isLocked,
}: {
  /** Where the file of a message lies: nothing else of this PC is opened. */
  find: (file: string) => Promise<string | null>
  /** Answers the system's reason when the file could not be opened, else an empty text. */
  openPath: (path: string) => Promise<string>
  showItemInFolder: (path: string) => void
  createImageViewerWindow: (path: string) => void
  /** Whether the PC is locked: messages are read then, and nothing is opened from them. */
  isLocked: () => boolean
}) {
  /** Opens pictures in the client's own viewer, and other files with the programs that they belong to. */
  async function openFile(file: string): Promise<FileActionResult> {
    if (isLocked()) return LOCKED
    const path = await find(text(file))
    if (!path) return GONE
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

  /** Shows a saved file in its folder. */
  async function revealFile(file: string): Promise<FileActionResult> {
    if (isLocked()) return LOCKED
    const path = await find(text(file))
    if (!path) return GONE
    showItemInFolder(path)
    return { status: 'success', message: '已打开文件所在位置' }
  }

  return { openFile, revealFile }
}
