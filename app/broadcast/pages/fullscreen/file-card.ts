import { html } from 'lit-html'
import type { BroadcastMessage } from '../../shared/broadcast-message'
import { fileTypeIcon } from '../../shared/display-text'
import { actionButton, downloadButton, sign } from '../display'

/** A file that is not seen here, with what the class is to know of it. `before` counts the files before it in the message. */
export const fileCard = (message: BroadcastMessage, words: string, before = 0) =>
  html`<div class="document">
    ${sign(fileTypeIcon(message.fileType))}
    <b class="text">${message.fileName || '未命名文件'}</b>
    <p class="text">${words}</p>
    ${downloadButton(message, '下载文件', actionButton(message), before)}
  </div>`
