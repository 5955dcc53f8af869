import { html, render } from 'lit-html'
import { CODE_LENGTH } from '../../desktop/shared/code-length'
import type { Outcome } from '../../desktop/shared/outcome'
import { ask, follow } from '../../page-kit/channels'
import { createDigitPad } from '../../page-kit/digit-pad'
import { icon } from '../../page-kit/icons'
import type { AppLockState } from '../shared/channels'

export interface AppLockPanelOptions {
  badge: string
  tip: string
  unlock: (code: string) => Promise<Outcome>
  /** Is told each change of the lock. */
  show?: (state: AppLockState) => void
}

const NOT_REACHED = '现在连不上学校，手机暂时不能解锁。点一下屏幕，马上重新连接。'
const LEFT = '本班已在这台电脑上退出登录，手机不能解锁，请输入密码。'
/** A start and a short break in the line take less, and nobody need read of them. */
const SHORT_BREAK_MS = 5000

/** Says that the PC is locked, and takes the code that opens it. Goes with app-lock-panel.css. */
export function startAppLockPanel(place: HTMLElement, { badge, tip, unlock, show }: AppLockPanelOptions): void {
  const draw = (line: string) =>
    render(
      html`<div class="app-lock">
        <small class="badge">${icon('lock')}${badge}</small>
        <h1>教室电脑已进入应用锁屏</h1>
        <p>请联系老师获取解锁密码，并在下方输入数字密码后继续使用。</p>
        <div class="pad"></div>
        <p class="tip">${line}</p>
      </div>`,
      place,
    )
  draw(tip)
  const pad = createDigitPad(place.querySelector('.pad') as HTMLElement, {
    placeholder: `输入 ${CODE_LENGTH} 位数字密码`,
    action: '立即解锁',
    done: '解锁成功，正在恢复桌面客户端。',
    send: unlock,
  })
  let isLeft = false
  let breakTimer = 0
  follow(ask('get-realtime-gateway-status'), 'realtime-gateway-status', ({ authenticated }) => {
    clearTimeout(breakTimer)
    if (authenticated) draw(tip)
    else breakTimer = window.setTimeout(() => draw(isLeft ? LEFT : NOT_REACHED), SHORT_BREAK_MS)
  })
  follow(ask('get-app-lock-state'), 'dashboard-app-lock-control', (state) => {
    show?.(state)
    if (!state.active) return
    isLeft = state.isLeft
    if (isLeft) draw(LEFT)
    pad.reset(state.hasCode ? '请输入教师提供的数字密码解锁。' : '当前终端没有有效解锁密码，请联系教师重新下发应用锁屏。')
  })
}
