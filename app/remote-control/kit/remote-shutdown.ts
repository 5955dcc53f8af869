import { html, render } from 'lit-html'
import { clockOf } from '../../desktop/shared/china-time'
import { ask, follow, textForPeople } from '../../page-kit/channels'
import { icon } from '../../page-kit/icons'
import { CANCELLED_SHOWN_MS, type ShutdownConfirmationPayload } from '../shared/shutdown'
import { createStandingDialog } from './standing-dialog'

type Phase = ShutdownConfirmationPayload['phase']

const looks: Record<Exclude<Phase, 'idle'>, { badge: string; title: string; tip: string; button: string }> = {
  pending: {
    badge: 'Remote Shutdown',
    title: '教室电脑即将关机',
    tip: '如果不取消，系统会在倒计时结束后自动执行关机。',
    button: '取消关机',
  },
  executing: {
    badge: 'Executing',
    title: '正在执行关机',
    tip: '系统正在处理关机指令，请不要重复操作。',
    button: '处理中...',
  },
  error: {
    badge: 'Failed',
    title: '关机未完成',
    tip: '本次远程关机没有成功执行，可以关闭当前提示。',
    button: '关闭提示',
  },
  cancelled: {
    badge: 'Cancelled',
    title: '远程关机已取消',
    tip: '当前没有待处理的远程关机请求。',
    button: '关闭提示',
  },
}

/** Lines end where a reader pauses, not within a word. */
const phrases = (text: string) => text.split(/(?<=，)/).map((phrase) => html`<span>${phrase}</span>`)

/** Minutes and seconds. */
export const countdownText = (seconds: number): string => clockOf(Math.max(0, seconds))

/** Counts down before everybody's eyes when the PC is to be shut down, and lets anybody say no. Goes with remote-shutdown.css. */
export function startRemoteShutdown(): void {
  const { dialog, show, hide } = createStandingDialog('remote-shutdown')
  let hideTimer = 0

  const press = (phase: Phase) => () => {
    if (phase !== 'pending') return hide()
    ask('cancel-pending-shutdown').catch((error) =>
      draw({ phase: 'error', deadline: 0, remainingSeconds: 0, message: textForPeople(error) || '取消远程关机失败，请稍后重试。' }),
    )
  }

  function draw({ phase, remainingSeconds, message }: ShutdownConfirmationPayload): void {
    clearTimeout(hideTimer)
    if (phase === 'idle') {
      hide()
      return
    }
    const { badge, title, tip, button } = looks[phase]
    render(
      html`
        <span class="sign ${phase}">${icon(phase === 'cancelled' ? 'check' : phase === 'error' ? 'warning' : 'power')}</span>
        <small class="badge">${badge}</small>
        <h2>${title}</h2>
        <time class="numbers" ?hidden=${phase === 'cancelled' || phase === 'error'}>${phase === 'pending' ? countdownText(remainingSeconds) : '--:--'}</time>
        <p>${phrases(message || '收到教师发起的远程关机请求，请在倒计时结束前决定是否取消。')}</p>
        <p class="tip">${tip}</p>
        <button class="button" ?disabled=${phase === 'executing'} @click=${press(phase)}>${button}</button>`,
      dialog,
    )
    show()
    if (phase === 'cancelled') hideTimer = window.setTimeout(hide, CANCELLED_SHOWN_MS)
  }

  // What was over before this page came is no news.
  const underWay = ask('get-shutdown-confirmation-state').then((state): ShutdownConfirmationPayload => {
    return state.phase === 'pending' || state.phase === 'executing' ? state : { ...state, phase: 'idle' }
  })
  follow(underWay, 'shutdown-confirmation-update', draw)
}
