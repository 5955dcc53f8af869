import { html, render } from 'lit-html'
import { createSoundPlayer } from '../../../media/kit/sound-player'
import { listen, tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { takeNoPress } from '../../../page-kit/take-no-press'
import { wholeNames } from '../../../page-kit/written-text'
import { type BroadcastMessage, isImageFile } from '../../shared/broadcast-message'
import { fileTypeIcon, headingOf, mediaAddress, pictureCount, plainTextOf } from '../../shared/display-text'
import { speechOf } from '../../shared/message-speech'
import { createCloseCountdown } from '../close-countdown'
import {
  actionButton,
  applyBroadcastTheme,
  failureOf,
  senderPicture,
  showProblem,
  showUndelivered,
  signed,
  speak,
  wholeName,
} from '../display'
import { createFileButtons } from './file-buttons'
import { showStillOrPassing } from './marquee'

const SPEECH_DELAY = 500
const close = () => tell('close-banner')

applyBroadcastTheme(document.body)
element('close').onclick = close
showUndelivered()

const countDown = createCloseCountdown({ place: element('countdown') })
listen('broadcast-close-countdown', ({ seconds, waiting }) => countDown(seconds * 1000, waiting))

listen('banner-data', (message) => {
  takeNoPress()
  element('confirm').hidden = !message.needsConfirmation
  element('confirm').onclick = () => tell('open-feedback-window', message)
  render(senderOf(message), element('sender'))
  element('heading').textContent = headingOf(message)
  render(html`<p>${wordsOf(message)}</p>${failureOf(message)}`, element('words'))
  offerActions(message)
  showStillOrPassing(element('words'), message.bannerRotationElapsedMs)
  if (message.type === 'text' && !message.bannerRotationReplay) setTimeout(() => speakInTime(message), SPEECH_DELAY)
})

function senderOf(message: BroadcastMessage) {
  if (message.senderRole !== 'teacher') return html`<p>${message.sender || '管理员'}：</p>`
  return html`<div class="teacher">${senderPicture(message)}${wholeName(message.sender || '教师', 7)}</div>`
}

function wordsOf(message: BroadcastMessage) {
  const { type, fileType, fileName } = message
  if (type === 'audio') return '语音消息'
  if (type === 'image_group') return signed(`🖼️ ${pictureCount(message)} 张图片`)
  // The lines of a text run on in the strip: a space that a browser keeps parts them, and the rows of a table.
  if (type !== 'file') return wholeNames(plainTextOf(message).replace(/\s*\n\s*/g, '\u2003'))
  return signed(`${fileTypeIcon(fileType)} ${fileName || '未命名文件'}`)
}

function offerActions(message: BroadcastMessage) {
  const { type, content, contentError, bannerRotationReplay } = message
  const place = element('actions')
  element('words').classList.toggle('with-actions', ['audio', 'image_group', 'file'].includes(type))
  const view = html`<button class=${actionButton(message)} @click=${() => tell('open-image-viewer', message)}>${signed('🔍 查看')}</button>`

  if (type === 'audio') {
    const address = mediaAddress(content)
    const voice = createSoundPlayer(draw)
    function draw() {
      if (voice.hasFailed()) showProblem('语音无法播放')
      const press = () => (voice.playing() ? voice.stop() : voice.play(address, address, 'now'))
      render(html`<button class=${actionButton(message)} @click=${press}>${voice.playing() ? '停止播放' : '播放语音'}</button>`, place)
    }
    draw()
    if (!bannerRotationReplay) voice.play(address, address, 'inTurn')
  } else if (type === 'image_group') render(view, place)
  else if (type === 'file' && !contentError) createFileButtons({ place, message, before: isImageFile(message) ? view : null })
}

function speakInTime(message: BroadcastMessage) {
  const deadlineAt = message.voiceReminderDeadlineAt
  const speech = speechOf(message)
  if (speech && !(deadlineAt && deadlineAt < Date.now())) speak({ ...speech, deadlineAt })
}
