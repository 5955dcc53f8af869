import { html, render } from 'lit-html'
import { listen, tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { fitText } from '../../../page-kit/fit-text'
import { takeNoPress } from '../../../page-kit/take-no-press'
import { writtenText } from '../../../page-kit/written-text'
import type { Speech } from '../../../speech/kit/speech'
import { getPopupDurationSeconds } from '../../shared/broadcast-message'
import type { DailySafetyDisplayData } from '../../shared/daily-safety-display'
import { speechOf } from '../../shared/message-speech'
import { createCloseCountdown } from '../close-countdown'
import { speak } from '../display'
import { scrollByItself } from '../self-scrolling'

const countDown = createCloseCountdown({ place: element('countdown') })
let replay = () => {}
let speech: Speech | undefined

element('replay').onclick = () => replay()
element('minimize').onclick = () => tell('minimize-daily-safety-display')
element('close').onclick = close
window.onkeydown = ({ key, target }) => {
  if (key === 'Escape') close()
  // On a button, the key presses that button.
  if (key === ' ' && target === document.body) replay()
}

listen('daily-safety-display-data', (data) => {
  takeNoPress()
  show(data)
  replay = () => readAloud(data, false)
  readAloud(data, true)
  countDown(getPopupDurationSeconds(data) * 1000)
})
listen('message-aside', (is) => is || takeNoPress())
listen('broadcast-display-deadline', (deadline) => countDown(Math.max(0, deadline - Date.now())))

function close() {
  speech?.stop()
  tell('close-daily-safety-display')
}

const titleOf = ({ title, messageLabel }: DailySafetyDisplayData) => title.trim() || messageLabel

function show(data: DailySafetyDisplayData) {
  const texts = {
    mark: data.markText,
    module: data.moduleLabel,
    'class-name': data.className || '教室桌面端',
    'category-label': data.categoryPanelLabel,
    category: data.safetyCategoryLabel || '校园安全',
    published: `${data.publishDate} ${data.publishTime}`.trim() || '今天',
    status: '已展示',
    note: data.footerNote,
  }
  for (const [id, text] of Object.entries(texts)) element(id).textContent = text

  const message = element('message')
  const words = data.content.trim() || '请注意课间、放学和校内活动安全。'
  render(html`<div class="words"><h1 class="text">${titleOf(data)}</h1><p class="text">${writtenText(words)}</p></div>`, message)
  fitText(message)
  scrollByItself(message)
}

function readAloud(data: DailySafetyDisplayData, inTurn: boolean) {
  const words = [titleOf(data), data.content.trim()].filter(Boolean).join('。')
  speech?.stop()
  const request = speechOf({ ...data, content: words })
  speech = speak(request && { ...request, inTurn })
  if (speech) element('status').textContent = '正在播报'
}
