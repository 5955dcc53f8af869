import { html, render } from 'lit-html'
import { tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { drawIcons } from '../../../page-kit/icons'
import { takeNoPress } from '../../../page-kit/take-no-press'
import { progressBar, showCountdown } from '../countdown'

const close = () => tell('close-exam-countdown-fullscreen')

drawIcons()
takeNoPress()
element('restore').onclick = close
element('close').onclick = close
window.onkeydown = ({ key }) => {
  if (key === 'Escape') close()
}

showCountdown((shown) => {
  const { label, motto, target, days, clock } = shown
  render(
    html`
      <h1>${label}</h1>
      <p class="target">目标时间 ${target}</p>
      <p class="days">${days}<small>天</small></p>
      <p class="rest"><small>剩余时分秒</small><time>${clock}</time></p>
      <footer><span>${target.slice(0, 4)} 届 ${label}</span><span>${motto}</span></footer>
      ${progressBar(shown)}`,
    element('card'),
  )
})
