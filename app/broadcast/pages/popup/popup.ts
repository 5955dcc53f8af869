import { html, render } from 'lit-html'
import { messageScale } from '../../../desktop/shared/screen-scale'
import { listen, tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { takeNoPress } from '../../../page-kit/take-no-press'
import { writtenText } from '../../../page-kit/written-text'
import { type BroadcastMessage, isImageFile } from '../../shared/broadcast-message'
import { fileSizeText, fileTypeIcon, headingOf, pictureCount, plainTextOf, sentText } from '../../shared/display-text'
import { speechOf } from '../../shared/message-speech'
import { createCloseCountdown } from '../close-countdown'
import {
  applyBroadcastTheme,
  downloadButton,
  picture,
  senderPicture,
  showUndelivered,
  sign,
  speak,
  voicePlayer,
  wholeName,
} from '../display'
import { followFontSize } from '../font-size'
import { scrollByItself } from '../self-scrolling'

const SPEECH_DELAY = 500
const scale = messageScale(screen)
const close = () => tell('close-popup')

document.documentElement.style.fontSize = `${10 * scale}px`
applyBroadcastTheme(element('bar'))
showUndelivered()
element('accept').onclick = close
window.onkeydown = ({ key }) => {
  if (key === 'Escape') close()
}

const countDown = createCloseCountdown({ place: element('countdown'), close })
listen('broadcast-close-countdown', ({ seconds, waiting }) => countDown(seconds * 1000, waiting))

const fontSizeKnown = followFontSize('popupFontSize', scale)

listen('popup-data', async (message) => {
  takeNoPress()
  element('confirm').hidden = !message.needsConfirmation
  element('accept').hidden = message.needsConfirmation
  element('confirm').onclick = () => tell('open-feedback-window', message)
  render(titleOf(message), element('title'))
  render(bodyOf(message), element('body'))
  element('sent').textContent = sentText(message.created_at, Date.now())
  if (message.type === 'text') setTimeout(() => speak(speechOf(message)), SPEECH_DELAY)
  await fontSizeKnown
  const showSized = () => document.body.classList.add('sized')
  window.addEventListener('resize', showSized, { once: true })
  setTimeout(showSized, 200) // The window may have had the right size already.
  tell('adjust-popup-window', neededSize())
  scrollByItself(element('body'))
})

function titleOf(message: BroadcastMessage) {
  const isTeacher = message.senderRole === 'teacher'
  const sender = isTeacher ? message.senderDescription || message.sender || '教师' : '管理员'
  return html`${isTeacher ? senderPicture(message) : null}<p class="one-line">${wholeName(sender, 9)} ${sentOf(message)}</p>`
}

function sentOf(message: BroadcastMessage): string {
  if (message.type === 'audio') return '发送的语音消息'
  if (message.type === 'image_group') return `发送了 ${pictureCount(message)} 张图片`
  return message.type === 'file' ? '发送的文件' : '发送的消息'
}

function bodyOf(message: BroadcastMessage) {
  const { type, content, imageGroup } = message
  if (type === 'audio') return voicePlayer(message)
  const heading = headingOf(message) && html`<p class="heading text">${headingOf(message)}</p>`
  if (type !== 'image_group' && type !== 'file') return html`${heading}<p class="text">${writtenText(plainTextOf(message))}</p>`
  if (type === 'file') {
    return html`${heading}${isImageFile(message) ? preview(message, content, '点击放大查看') : null}${fileRow(message)}`
  }
  const count = pictureCount(message)
  return html`${heading}${preview(message, imageGroup[0]?.url || content, `点击查看全部 ${count} 张图片`)}
    <p class="hint">共 ${count} 张，点击图片查看</p>`
}

const preview = (message: BroadcastMessage, address: string, hint: string) =>
  html`<button class="preview" title=${hint} @click=${() => tell('open-image-viewer', message)}>${picture(address, hint)}</button>`

const fileRow = (message: BroadcastMessage) =>
  html`<div class="file">
    ${sign(fileTypeIcon(message.fileType))}
    <b>${message.fileName || '未命名文件'}</b>
    <small>${fileSizeText(message.fileSize)}</small>
    ${downloadButton(message, '下载', 'button soft')}
  </div>`

/** What the card needs to show all of its message; a long one gets a wider card rather than a column. */
function neededSize() {
  const card = element('card')
  // Windows have whole pixels: with a fraction less, the last character of each line would stand on the next one.
  const characters = (count: number) => Math.ceil(count * Number.parseFloat(getComputedStyle(element('body')).fontSize) + 48 * scale) + 1
  const widest = screen.availWidth * 0.6
  const measure = (width: number) => {
    card.style.cssText = `width: ${width}px; height: auto`
    return { width: width + 20, height: card.offsetHeight + 20 }
  }
  const hasPicture = card.querySelector('.preview') !== null
  const size = measure(Math.min(widest, Math.max((hasPicture ? 640 : 520) * scale, characters(12))))
  const wide = measure(Math.min(widest, Math.max(720 * scale, characters(18))))
  card.style.cssText = ''
  const isLong = size.height > screen.availHeight * 0.6 && wide.height < size.height
  return isLong || card.querySelector('.pasted-table') ? wide : size
}
