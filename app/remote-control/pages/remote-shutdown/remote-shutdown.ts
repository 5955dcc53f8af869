import { html, nothing, render } from 'lit-html'
import { clockOf } from '../../../desktop/shared/china-time'
import { ask, follow, tell, textForPeople } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { icon } from '../../../page-kit/icons'
import { takeNoPress } from '../../../page-kit/take-no-press'
import { drawWindowHead } from '../../../page-kit/window-head'
import type { ShutdownConfirmationPayload } from '../../shared/shutdown'

type Phase = ShutdownConfirmationPayload['phase']

const CANCELLED_SHOWN_MS = 1800

const looks: Record<Exclude<Phase, 'idle'>, { title: string; tip: string; button: string }> = {
  pending: { title: '教室电脑即将关机', tip: '如果不取消，系统会在倒计时结束后自动执行关机。', button: '取消关机' },
  executing: { title: '正在执行关机', tip: '系统正在处理关机指令，请不要重复操作。', button: '处理中...' },
  error: { title: '关机未完成', tip: '本次远程关机没有成功执行，可以关闭当前提示。', button: '关闭提示' },
  cancelled: { title: '远程关机已取消', tip: '当前没有待处理的远程关机请求。', button: '关闭提示' },
}

let shown: Phase = 'idle'
let closeTimer = 0
const close = () => tell('close-remote-shutdown')

/** Lines end where a reader pauses, not within a word. */
const phrases = (text: string) => text.split(/(?<=，)/).map((phrase) => html`<span>${phrase}</span>`)

function press() {
  if (shown !== 'pending') return close()
  ask('cancel-pending-shutdown').catch((error) =>
    draw({ phase: 'error', deadline: 0, remainingSeconds: 0, message: textForPeople(error) || '取消远程关机失败，请稍后重试。' }),
  )
}

function draw({ phase, remainingSeconds, message }: ShutdownConfirmationPayload): void {
  clearTimeout(closeTimer)
  if (phase === 'idle') {
    close()
    return
  }
  if (phase !== shown) takeNoPress()
  shown = phase
  const { title, tip, button } = looks[phase]
  const counts = phase === 'pending'
  render(
    html`
      <span class="sign ${phase}">${icon(phase === 'cancelled' ? 'check' : phase === 'error' ? 'warning' : 'power')}</span>
      <h1>${title}</h1>
      ${counts ? html`<time class="numbers">${clockOf(Math.max(0, remainingSeconds))}</time>` : nothing}
      <p>${phrases(counts ? tip : message || tip)}</p>
      <button class="button" ?disabled=${phase === 'executing'} @click=${press}>${button}</button>`,
    element('notice'),
  )
  if (phase === 'cancelled') closeTimer = window.setTimeout(close, CANCELLED_SHOWN_MS)
}

// The window has no button that closes it, since that would not stop the shutdown: the button below does.
drawWindowHead({ stays: true })
follow(ask('get-shutdown-confirmation-state'), 'shutdown-confirmation-update', draw)
