import type { Core } from '../../desktop/main/core'
import { aiFloatEnabled, examCountdownEnabled, floatingIconEnabled, leaveAttendanceEnabled } from '../../desktop/shared/settings'
import { aiFloatDisplayMode, leaveAttendanceDisplayMode } from '../shared/settings'
import { createDisplayMode } from './display-mode'

/** The floating widgets that take the main window's place on the desktop. */
export function createWidgets({ settings, channels, senders, quickActions }: Core): void {
  const leaveBoard = createDisplayMode({ settings, mode: leaveAttendanceDisplayMode, enabled: leaveAttendanceEnabled })
  const aiIcon = createDisplayMode({ settings, mode: aiFloatDisplayMode, enabled: aiFloatEnabled })

  channels.answer('get-leave-attendance-settings', senders.anyPage, leaveBoard.read)
  channels.answer('get-ai-float-settings', senders.anyPage, aiIcon.read)
  channels.answer('get-exam-countdown-settings', senders.anyPage, () => ({ enabled: settings.get(examCountdownEnabled) }))
  channels.hear('save-leave-attendance-setting', senders.anyPage, (choice) => leaveBoard.save(choice))
  channels.hear('save-ai-float-setting', senders.anyPage, (choice) => aiIcon.save(choice))
  channels.hear('save-exam-countdown-setting', senders.anyPage, (enabled) => settings.set(examCountdownEnabled, enabled === true))

  quickActions.offer({
    id: 'aiIcon',
    label: '显示 AI 助手入口',
    icon: 'sparkle',
    trayPlace: 2,
    /** Shown all day unless a mode was chosen. */
    run() {
      aiIcon.save(true)
      settings.set(floatingIconEnabled, false)
      return undefined
    },
  })
}
