import { html, render, type TemplateResult } from 'lit-html'
import { ask, listen, tell } from '../../../page-kit/channels'
import type { BroadcastMessage } from '../../shared/broadcast-message'
import { actionButton, showProblem, signed } from '../display'

/** The client fetches most files by itself as they arrive; by then they may lie there. */
const LOOK_DELAY = 500

/** Fetches the file of a message and opens it. */
export function createFileButtons({
  place,
  message,
  before,
}: {
  place: HTMLElement
  message: BroadcastMessage
  before: TemplateResult | null
}) {
  const { content, fileName, fileSize } = message
  let download: '下载' | '下载中...' | '已下载' | '下载失败' = '下载'
  let open = '📂 打开文件'
  let filePath: string | null = null
  draw()

  setTimeout(look, LOOK_DELAY)
  listen('files-received', look)

  listen('file-download-progress', (progress) => {
    if (progress.fileName !== fileName) return
    if (progress.status === 'completed') received(progress.filePath)
    if (progress.status === 'error') {
      download = '下载失败'
      draw()
    }
  })

  listen('file-open-result', ({ status, message }) => {
    open = '打开文件'
    draw()
    if (status === 'error') showProblem(message)
  })

  async function look() {
    const found = !filePath && (await ask('find-received-file', { fileName, fileSize }).catch(() => null))
    if (found) received(found)
  }

  function received(path: string) {
    filePath = path
    download = '已下载'
    draw()
  }

  function fetchFile() {
    download = '下载中...'
    draw()
    tell('download-file', { url: content, fileName, autoSave: true, saveToDesktop: true })
  }

  function openFile() {
    if (!filePath) return
    open = '正在打开...'
    draw()
    tell('open-file', { fileName, filePath })
  }

  function draw() {
    const main = before ? 'button soft' : actionButton(message)
    const canFetch = download === '下载' || download === '下载失败'
    render(
      html`${before}
        <button class=${filePath ? 'button soft' : main} ?disabled=${!canFetch} @click=${fetchFile}>${download}</button>
        ${filePath && html`<button class="${main} grow-in" ?disabled=${open === '正在打开...'} @click=${openFile}>${signed(open)}</button>`}`,
      place,
    )
  }
}
