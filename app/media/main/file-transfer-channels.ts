import type { Sender } from '../../desktop/main/channels'
import type { Core } from '../../desktop/main/core'
import type { FileTransferBatchResult } from '../shared/file-transfer'
import type { FileTransferStore } from './file-transfer-store'

/** How many files are opened at once: more windows would bury the class's screen. */
const MOST_OPENED = 3

/** What teachers are told when the disk refuses a file. The system's own words are for developers, and name folders of this PC. */
const DISK_FAILURES: Readonly<Record<string, string>> = {
  ENOSPC: '教室电脑的磁盘空间不足',
  EACCES: '教室电脑不允许写入此文件，它可能正在使用',
  EPERM: '教室电脑不允许写入此文件，它可能正在使用',
  EBUSY: '教室电脑上的同名文件正在使用',
}

/** Lets the page that talks with the teacher use the store, and opens what has come where the teacher wants that. */
export function answerFileTransfers(
  { channels, supervision }: Pick<Core, 'channels' | 'supervision'>,
  {
    from,
    store,
    openPath,
    showItemInFolder,
  }: {
    from: Sender
    store: FileTransferStore
    openPath: (path: string) => Promise<string>
    showItemInFolder: (path: string) => void
  },
): void {
  const told = async <Answer>(work: Promise<Answer>) => {
    try {
      return await work
    } catch (error) {
      const { message, code = '' } = error as NodeJS.ErrnoException
      if (code) console.error('[file-transfer]', error)
      return { ok: false as const, error: code ? (DISK_FAILURES[code] ?? '教室电脑无法保存文件') : message }
    }
  }

  async function present({ options: { afterReceive }, files }: FileTransferBatchResult): Promise<void> {
    if (afterReceive === 'none' || supervision.isLocked()) return
    const saved = files.filter(({ status }) => status === 'saved')
    if (afterReceive === 'reveal' || !saved.length || saved.length > MOST_OPENED) {
      const shown = saved[0] ?? files[0]
      if (shown) showItemInFolder(shown.filePath)
      return
    }
    for (const { name, filePath } of saved) {
      const failure = await openPath(filePath)
      if (failure) console.warn('[file-transfer] not opened:', name, failure)
    }
  }

  channels.answer('file-transfer-receive-start', from, (batch) => told(store.beginBatch(batch)))
  channels.answer('file-transfer-receive-file-start', from, (file) => told(store.beginFile(file)))
  channels.answer('file-transfer-receive-chunk', from, (piece) => told(store.appendChunk(piece)))
  channels.answer('file-transfer-receive-file-end', from, (file) => told(store.finishFile(file)))
  channels.answer('file-transfer-receive-cancel', from, (sessionId) => told(store.cancelBatch(sessionId)))
  channels.answer('file-transfer-receive-complete', from, async (sessionId) => {
    const result = await told(store.finishBatch(sessionId))
    // The files are there, whether they can be opened or not; the teacher does not wait for a slow program.
    if (result.ok) present(result).catch((error) => console.warn('[file-transfer] not shown:', error))
    return result
  })
}
