import { dirname } from 'node:path'
import type { Speaker } from '../../desktop/main/channels'
import type { Clock } from '../../desktop/main/clock'
import { refuse } from '../../desktop/shared/outcome'
import { text } from '../../desktop/shared/read'
import type { FileDownloadProgress, FileDownloadRequest } from '../shared/channels'
import { nameInAddress, safeFileName } from '../shared/file-name'
import type { DownloadFile } from './download'
import { type PrintFile, placeFor } from './received-files'

/** Fetches the files that pages ask for and tells them how it goes. */
export function createRequestedFiles({
  clock,
  platform,
  downloadFile,
  printFile,
  desktopFolder,
  downloadsFolder,
  askWhere,
  isLocked,
}: {
  clock: Clock
  platform: NodeJS.Platform
  downloadFile: DownloadFile
  printFile: PrintFile
  desktopFolder: () => string
  downloadsFolder: () => string
  /** The path that the user chooses, or nothing. */
  askWhere: (name: string, window: Speaker['window']) => Promise<string | undefined>
  isLocked: () => boolean
}) {
  async function target({ autoSave, saveToDesktop }: FileDownloadRequest, name: string, window: Speaker['window']) {
    if (autoSave) {
      const folder = saveToDesktop ? desktopFolder() : downloadsFolder()
      return { folder, place: (size: number) => placeFor(folder, name, size).path }
    }
    // The system's question would lead past the lock, to all folders of the PC.
    if (isLocked()) refuse('电脑已锁定，解锁后再下载')
    const chosen = await askWhere(name, window)
    return chosen ? { folder: dirname(chosen), place: () => chosen } : null
  }

  return async (request: FileDownloadRequest, { reply, window }: Speaker): Promise<void> => {
    const { url, fileName, printOptions } = request
    const report = (progress: FileDownloadProgress) => reply('file-download-progress', { ...progress, fileName })
    const name = safeFileName(text(fileName) || nameInAddress(url), platform) || `download_${clock.now()}`
    let path: string
    try {
      const chosen = await target(request, name, window)
      if (!chosen) return
      path = await downloadFile({ url, ...chosen, report })
    } catch (error) {
      report({ status: 'error', message: (error as Error).message })
      return
    }
    await printFile(path, printOptions)
  }
}
