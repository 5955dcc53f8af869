import { ask } from '../../../page-kit/channels'
import { startAppLockPanel } from '../../../remote-control/kit/app-lock-panel'
import { createStandingDialog } from '../../../remote-control/kit/standing-dialog'

/** The lock of this window, below the one that covers the whole screen: for a second display, or a window that got past it. */
export function startAppLock(): void {
  const { dialog, show, hide } = createStandingDialog('app-lock')
  startAppLockPanel(dialog, {
    badge: 'App Locked',
    tip: '老师也可以在微信小程序里再次执行“应用解锁”直接解除当前锁屏。',
    unlock: (code) => ask('release-app-lock-always-on-top', code),
    show: ({ active }) => (active ? show() : hide()),
  })
}
