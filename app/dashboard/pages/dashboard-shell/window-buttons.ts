import { html, render } from 'lit-html'
import { ask, follow, tell } from '../../../page-kit/channels'
import { element } from '../../../page-kit/element'
import { type IconName, icon } from '../../../page-kit/icons'
import type { DashboardWindowState, WindowAction } from '../../shared/channels'

/** The window has no frame of the system's, so its page brings the buttons. */
export function startWindowButtons(): void {
  function draw({ maximized, fullScreen }: Partial<DashboardWindowState>) {
    const button = (action: WindowAction, name: IconName, text: string) => html`
      <button class="window-button ${action}" data-action=${action} title="${text}主窗口" aria-label="${text}主窗口"
        @click=${() => tell('dashboard-window-action', action)}>${icon(name)}<span class="label">${text}</span></button>`
    render(
      [
        button('minimize', 'minimize', '最小化'),
        maximized || fullScreen ? button('maximize', 'restore', '还原') : button('maximize', 'maximize', '最大化'),
        button('close', 'close', '关闭'),
      ],
      element('dashboard-window-actions'),
    )
  }

  draw({})
  follow(ask('get-dashboard-window-visibility-state'), 'dashboard-window-state', draw)
}
