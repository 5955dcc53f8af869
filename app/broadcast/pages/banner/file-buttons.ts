import { html, render, type TemplateResult } from 'lit-html'
import { messageFile } from '../../../media/shared/message-file'
import { ask, listen, tell } from '../../../page-kit/channels'
import type { BroadcastMessage } from '../../shared/broadcast-message'
import { actionButton, showProblem, signed } from '../display'

/** How long to wait before looking whether the file is here: the client fetches most files by itself as they arrive. */
const LOOK_DELAY = 500

/** Draws the buttons that fetch the file of a message and open it. */
export function createFileButtons({
  place,
  message,
  before,
}: {
  place: HTMLElement
  message: BroadcastMessage
  before: TemplateResult | null
}) {
  const { id, content: url, fileName } = message
  const file = messageFile(id, url)
  let download: '下载' | '下载中...' | '下载失败' = '下载'
  let open = '📂 打开文件'
  let isHere = false
  draw()

  setTimeout(look, LOOK_DELAY)
  listen('files-received', look)

  listen('file-download-progress', ({ file: fetched, status }) => {
    if (fetched !== file || (status !== 'completed' && status !== 'error')) return
    download = status === 'error' ? '下载失败' : '下载'
    if (status === 'completed') isHere = true
    draw()
  })

  listen('file-open-result', ({ status, message }) => {
    open = '打开文件'
    draw()
    if (status === 'error') showProblem(message)
  })

  async function look() {
    const found = await ask('has-received-file', file).catch(() => isHere)
    if (found === isHere) return
    isHere = found
    draw()
  }

  function fetchFile() {
    download = '下载中...'
    draw()
    tell('download-file', { file, url, fileName, autoSave: true, saveToDesktop: true })
  }

  function openFile() {
    open = '正在打开...'
    draw()
    tell('open-file', file)
  }

  function draw() {
    const main = before ? 'button soft' : actionButton(message)
    render(
      html`${before}
        <button class=${isHere ? 'button soft' : main} ?disabled=${isHere || download === '下载中...'} @click=${fetchFile}>${isHere ? '已下载' : download}</button>
        ${isHere ? html`<button class="${main} grow-in" ?disabled=${open === '正在打开...'} @click=${openFile}>${signed(open)}</button>` : null}`,
      place,
    )
  }
}
