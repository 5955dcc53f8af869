import { html, render } from 'lit-html'
import { messageScale } from '../../../desktop/shared/screen-scale'
import { tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { icon } from '../../../page-kit/icons'
import { takeNoPress } from '../../../page-kit/take-no-press'
import { dragWindow } from '../../kit/drag-window'
import { resizeWindow } from '../../kit/resize-window'
import { progressBar, showCountdown } from '../countdown'

const board = element('board')

showCountdown((shown) => {
  const { label, motto, target, days, calendarDays, clock } = shown
  render(
    html`
      <p class="label" style=${columnOf(label)}>${label}</p>
      <p class="rest"><time>${clock}</time><small>剩余时分秒</small></p>
      <p class="days"><span class="exact">${days}</span><span class="alone">${calendarDays}</span><small>天</small></p>
      <p class="target"><span>目标时间 ${target}</span><span>${motto}</span></p>
      <button class="window-button whole" title="全屏显示" @click=${() => tell('open-exam-countdown-fullscreen')}>${icon('fullscreen')}</button>
      <button class="window-button close" title="关闭倒计时" @click=${() => tell('close-exam-countdown-window')}>${icon('close')}</button>
      ${progressBar(shown)}`,
    board,
  )
})

/** A long name stands in two columns. */
const columnOf = ({ length }: string) =>
  length > 6
    ? `--column: ${Math.ceil(length / 2)}; --largest: calc(20 * var(--unit))`
    : `--column: ${length}; --largest: calc(28 * var(--unit))`

/** On a board that somebody has made small, the days are all that can still be read. */
function fit() {
  const scale = messageScale(screen)
  board.classList.toggle('small', innerWidth <= 190 * scale || innerHeight <= 140 * scale)
}
window.addEventListener('resize', fit)
fit()
takeNoPress()
dragWindow(board)
resizeWindow()
