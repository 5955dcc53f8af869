import { html } from 'lit-html'
import { listen, tell } from '../../page-kit/channels'
import { showToast } from '../../page-kit/dialogs'
import { icon } from '../../page-kit/icons'
import { speak as speakText } from '../../page-kit/speech'
import type { TtsSpeakRequest } from '../../speech/shared/channels'
import type { BroadcastMessage } from '../shared/broadcast-message'
import { firstCharacter, mediaAddress } from '../shared/display-text'

// What the pages that show a broadcast have in common.

/** Chalk on a blackboard, or white on blue: chosen at the login. */
export function applyBroadcastTheme(board: HTMLElement) {
  board.classList.toggle('blue', localStorage.getItem('broadcastTheme') === 'blue')
}

/** The sender's picture; until it has come, or without one, the first character of the name. */
export function avatar({ sender, senderAvatar }: BroadcastMessage) {
  const address = mediaAddress(senderAvatar)
  const picture =
    address && html`<img hidden alt="" src=${address} @load=${({ target }: Event) => ((target as HTMLElement).hidden = false)}>`
  return html`<span class="avatar">${firstCharacter(sender) || '师'}${picture}</span>`
}

/** Reads a message aloud that is to be spoken. */
export const speak = (speech: TtsSpeakRequest | null) => (speech ? speakText(speech.text, speech) : undefined)

/** The window in which the class answers has closed by the time that the school refuses: the message is still here to say so. */
export function showUndelivered() {
  listen('confirm-message-result', (result) => {
    if (!result.success) showToast(result.message, { danger: true })
  })
}

export const voicePlayer = (message: BroadcastMessage) => html`<audio controls autoplay src=${mediaAddress(message.content)}></audio>`

export const failureOf = ({ contentError }: BroadcastMessage) => contentError && html`<small>获取文件失败: ${contentError}</small>`

/** The user chooses where the file goes, so it may lie there before the page could say so: the button only tells that it was heard. */
export function downloadButton(message: BroadcastMessage, label: string) {
  const download = ({ target }: Event) => {
    const button = target as HTMLButtonElement
    button.disabled = true
    button.textContent = '正在下载...'
    tell('download-file', { url: message.content, fileName: message.fileName })
  }
  return failureOf(message) || html`<button class="button" @click=${download}>${label}</button>`
}

const DRAWN = {
  '🖼️': 'image',
  '📕': 'book',
  '📊': 'chart',
  '📑': 'monitor',
  '📝': 'edit',
  '🗜️': 'folder',
  '📄': 'paper',
  '📂': 'folder',
  '🔍': 'search',
  '📢': 'broadcast',
  '✅': 'check',
  '✓': 'check',
  '⚠️': 'warning',
  '📹': 'video',
  '💬': 'message',
} as const

/** A sign as a drawing: older systems have no font for most of them. Readers still find the sign itself. */
export const sign = (given: string) => html`<span class="spoken">${given} </span>${icon(DRAWN[given as keyof typeof DRAWN] ?? 'paper')}`

/** A label whose first word is a sign. */
export function signed(label: string) {
  const [first = '', ...words] = label.split(' ')
  return first in DRAWN ? html`${sign(first)}${words.join(' ')}` : label
}
