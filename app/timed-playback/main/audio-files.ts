import { copyFile, mkdir, readdir, rm, stat } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { BrowserWindow, Dialog, OpenDialogOptions } from 'electron'
import type { Clock } from '../../desktop/main/clock'
import { localPath } from '../../desktop/main/senders'
import { shortStableHash } from '../../desktop/main/stable-hash'
import { failure, type Outcome, Refusal, refuse, textForPeople } from '../../desktop/shared/outcome'
import type { ImportedLocalAudioItem } from '../shared/local-recurring-rule'
import { MAX_MEDIA_ITEMS } from '../shared/local-rule'
import type { LocalRecurringScheduler } from './local-recurring-scheduler'
import { isInFolder, mediaFolders } from './media-files'

const LOCAL_RECURRING_AUDIO_EXTENSIONS = ['mp3', 'wav', 'm4a', 'aac', 'ogg']
const LOCAL_RECURRING_AUDIO_MAX_BYTES = 200 * 2 ** 20

const QUESTION: OpenDialogOptions = {
  title: '导入本地自动播放音频',
  buttonLabel: '导入音频',
  properties: ['openFile', 'multiSelections'],
  filters: [
    { name: '音频文件', extensions: LOCAL_RECURRING_AUDIO_EXTENSIONS },
    { name: '所有文件', extensions: ['*'] },
  ],
}

/** The sounds that teachers bring for their rules. Each class has a folder of its own. */
export function createAudioFiles({
  clock,
  userData,
  scheduler,
  dialog,
}: {
  clock: Clock
  dialog: Pick<Dialog, 'showOpenDialog'>
  userData: string
  scheduler: Pick<LocalRecurringScheduler, 'classId' | 'knowsAllRules' | 'mediaInUse'>
}) {
  const folder = () => mediaFolders(userData, scheduler.classId()).imported
  /** Whether an address names something that was brought for this class. */
  const isManaged = (address: string) => scheduler.classId() !== '' && isInFolder(address, folder())

  async function copy(path: string, place: number, target: string): Promise<ImportedLocalAudioItem> {
    const found = await stat(path)
    const name = basename(path)
    const extension = extname(path).toLowerCase()
    if (!found.isFile() || !LOCAL_RECURRING_AUDIO_EXTENSIONS.includes(extension.slice(1))) refuse('格式不支持')
    if (found.size > LOCAL_RECURRING_AUDIO_MAX_BYTES) refuse('超过 200MB')
    const id = `${clock.now()}-${place}-${shortStableHash(`${path}:${found.size}:${found.mtimeMs}`)}`
    const copied = join(target, `${id}-${safeStem(name)}${extension}`)
    try {
      await copyFile(path, copied)
    } catch (error) {
      // Half a file would be played one day.
      await rm(copied, { force: true })
      throw error
    }
    return { id, name, size: found.size, localMediaUrl: pathToFileURL(copied).href }
  }

  /** Deletes the files that no rule has any more. */
  async function cleanUp(addresses: readonly string[]): Promise<void> {
    const used = scheduler.mediaInUse()
    for (const address of new Set(addresses)) {
      if (used.has(address) || !isManaged(address)) continue
      await rm(localPath(address), { force: true }).catch((error) => {
        console.error('[local-recurring] failed to remove imported audio:', error)
      })
    }
  }

  return {
    isManaged,

    async choose(asking: BrowserWindow | null): Promise<Outcome<{ canceled?: boolean; items: ImportedLocalAudioItem[] }>> {
      const target = folder()
      const { filePaths } = await (asking ? dialog.showOpenDialog(asking, QUESTION) : dialog.showOpenDialog(QUESTION))
      if (!filePaths.length) return { success: true, canceled: true, items: [] }
      const items: ImportedLocalAudioItem[] = []
      const refusals: string[] = []
      await mkdir(target, { recursive: true })
      for (const [index, path] of filePaths.slice(0, MAX_MEDIA_ITEMS).entries()) {
        try {
          items.push(await copy(path, index + 1, target))
        } catch (error) {
          if (!(error instanceof Refusal)) console.error('[local-recurring] audio not imported:', error)
          refusals.push(`${basename(path)}：${textForPeople(error) || '导入失败'}`)
        }
      }
      if (!items.length) return failure(refusals[0] ?? '没有可导入的音频文件')
      const message = refusals.length ? `已导入 ${items.length} 个，另有 ${refusals.length} 个未导入` : `已导入 ${items.length} 个音频`
      return { success: true, message, items }
    },

    cleanUp,
    /** Call while nobody is choosing: deletes what was brought for rules that nobody has saved. */
    async cleanUpAll(): Promise<void> {
      // The sounds of a rule that could not be read may be wanted again.
      if (!scheduler.knowsAllRules()) return
      const own = folder()
      const names = await readdir(own).catch(() => [])
      await cleanUp(names.map((name) => pathToFileURL(join(own, name)).href))
    },
  }
}

export type AudioFiles = ReturnType<typeof createAudioFiles>

/** A file's name without its extension, and without what not every disk can hold. */
function safeStem(name: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what must not get into a name.
  const plain = name.slice(0, name.length - extname(name).length).replace(/[<>:"/\\|?*\u0000-\u001f]/g, '-')
  return plain.replace(/[. ]+$/, '').slice(0, 80) || 'audio'
}
