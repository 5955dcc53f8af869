import { html, nothing } from 'lit-html'
import { ask, listen, tell } from '../../../page-kit/channels'
import { showToast } from '../../../page-kit/dialogs'
import { icon } from '../../../page-kit/icons'
import type { InboxMessageRecord } from '../../shared/inbox-message'

interface FileState {
  /** The file's place on this PC, once it was fetched. */
  filePath?: string
  /** The name by which progress is told while the file is being fetched. */
  fetchedAs?: string
  percent?: number
  problem?: string
}

const files = new Map<string, FileState>()
let shown: readonly InboxMessageRecord[] = []
let opening = ''
let redraw = () => {}

function change(id: string, next: FileState): void {
  files.set(id, next)
  redraw()
}

/** The client fetches most files by itself as they arrive. */
export function lookForFiles(messages: readonly InboxMessageRecord[]): void {
  shown = messages.filter(({ type }) => type === 'file')
  for (const { id, fileName, fileSize } of shown) {
    if (files.get(id)?.fetchedAs !== undefined) continue
    ask('find-received-file', { fileName, fileSize })
      .then((filePath) => filePath !== (files.get(id)?.filePath ?? null) && change(id, { filePath: filePath ?? undefined }))
      .catch((error) => console.warn('[inbox]', error))
  }
}

/** Calls `draw` whenever something becomes of a file. */
export function followFiles(draw: () => void): void {
  redraw = draw
  listen('files-received', () => lookForFiles(shown))
  listen('file-download-progress', (progress) => {
    const { fileName } = progress
    // Its message may be on another page by now.
    const [id] = [...files].find(([, { fetchedAs }]) => fetchedAs !== undefined && fetchedAs === fileName) ?? []
    if (id === undefined) return
    if (progress.status === 'completed') change(id, { filePath: progress.filePath })
    else if (progress.status === 'error') change(id, { problem: progress.message })
    else if (progress.status === 'progress') change(id, { fetchedAs: fileName, percent: progress.percent })
  })
  listen('file-open-result', ({ status, message }) => {
    opening = ''
    draw()
    if (status === 'error') showToast(message, { danger: true, milliseconds: 6000 })
  })
}

function fetchFile({ id, mediaUrl: url, fileName }: InboxMessageRecord): void {
  change(id, { fetchedAs: fileName })
  tell('download-file', { url, fileName, autoSave: true, saveToDesktop: true })
}

async function reveal(fileName: string, filePath: string): Promise<void> {
  const { status, message } = await ask('show-item-in-folder', { fileName, filePath })
  if (status === 'error') showToast(message, { danger: true, milliseconds: 6000 })
}

export function fileButtons(message: InboxMessageRecord) {
  const { id, fileName } = message
  const { filePath, fetchedAs, percent, problem } = files.get(id) ?? {}
  const isLoading = fetchedAs !== undefined
  if (filePath) {
    const open = () => {
      opening = id
      redraw()
      tell('open-file', { fileName, filePath })
    }
    return html`
      <button class="button soft" @click=${() => void reveal(fileName, filePath)}>${icon('folder')}所在位置</button>
      <button class="button soft" ?disabled=${opening === id} @click=${open}>${opening === id ? '正在打开...' : '打开文件'}</button>`
  }
  const label = isLoading ? `下载中...${percent ? ` ${percent}%` : ''}` : problem ? '重新下载' : '下载'
  return html`
    ${problem ? html`<span class="problem" role="alert">下载失败，${problem}</span>` : nothing}
    <button class="button soft" ?disabled=${isLoading || !message.mediaUrl} @click=${() => fetchFile(message)}>${icon('download')}${label}</button>`
}
