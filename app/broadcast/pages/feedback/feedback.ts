import { html, render } from 'lit-html'
import { listen, tell } from '../../../page-kit/channels'
import { showMessage } from '../../../page-kit/dialogs'
import { element } from '../../../page-kit/element'
import { drawIcons } from '../../../page-kit/icons'
import { takeNoPress } from '../../../page-kit/take-no-press'
import { type AnsweredMessage, isMedia } from '../../shared/broadcast-message'
import { signed } from '../display'

const NORMAL = {
  received: '✓ 已收到',
  processing: '✓ 收到，正在处理',
  completed: '✓ 收到，已完成',
  understand_doing: '✓ 老师，我们明白，这就完成',
}
const ABNORMAL = {
  student_absent: '⚠️ 学生不在教室',
  device_error: '⚠️ 设备故障',
  later: '⚠️ 稍后处理',
  need_help: '⚠️ 老师，我们需要帮助',
  check_monitor: '📹 老师，请看监控',
  not_understand: '⚠️ 老师，我们不明白',
}

/** The emoji with which an answer begins. */
const SIGN = /^\S+ /

const ownText = element('own-text') as HTMLInputElement
let answered: AnsweredMessage | undefined

listen('init-feedback-data', ({ message, draft }) => {
  takeNoPress()
  answered = message
  element('about').textContent = aboutOf(message)
  ownText.value = draft
  element('undelivered').hidden = true
})
listen('feedback-undelivered', ({ feedback_text, reason }) => {
  element('undelivered').hidden = false
  element('undelivered').textContent = `“${feedback_text.replace(SIGN, '')}”没有送到。${reason}`
})

const close = () => tell('close-feedback-window')
element('cancel').onclick = close
window.onkeydown = ({ key }) => {
  if (key === 'Escape' && !document.querySelector('dialog[open]')) close()
}
ownText.oninput = () => {
  if (answered) tell('feedback-typed', { id: answered.id, words: ownText.value })
}
element('own').onsubmit = (event) => {
  event.preventDefault()
  const words = ownText.value.trim()
  if (words) send('custom', `💬 ${words}`)
  else void showMessage('请输入反馈内容')
}

drawIcons()
render(
  html`<h2>${signed('✅ 正常确认')}</h2>
    <div class="choices">${choices(NORMAL)}</div>
    <h2 class="abnormal">${signed('⚠️ 异常情况')}</h2>
    <div class="choices abnormal">${choices(ABNORMAL)}</div>`,
  element('answers'),
)

function choices(answers: Record<string, string>) {
  return Object.entries(answers).map(
    ([type, label]) => html`<button class="button soft" @click=${() => send(type, label)}>${signed(label)}</button>`,
  )
}

/** Says which message is answered, since several may wait for an answer at once. */
function aboutOf({ sender, type, content, textDescription, fileName }: AnsweredMessage) {
  const words = isMedia(type) ? fileName : content
  return `回复${sender || '老师'}：${textDescription.trim() || words}`
}

/** Sends the answer and closes this window. If the school refuses it, the message itself says so. */
function send(type: string, words: string) {
  if (!answered) return void showMessage('系统错误：无法获取消息数据')
  takeNoPress()
  const { id, classId, title, content, senderAccountId } = answered
  tell('confirm-message', {
    message_id: id,
    class_id: classId,
    message_title: title,
    message_content: content,
    sender_account_id: senderAccountId,
    feedback_type: type,
    feedback_text: words,
  })
  close()
}
