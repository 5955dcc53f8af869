import { assign } from '../../../desktop/shared/assign'
import { element } from '../../../page-kit/element'
import { daysUntil } from '../../../widgets/shared/countdown'
import { remaining } from '../../../widgets/shared/time-progress-model'
import { setText } from './measure'
import { shown } from './shown'

/** Follows the clock between two snapshots. */
export function renderCountdown(now: number): void {
  const { label, date = '', time, targetAt = Number.NaN, progressStartedAt = 0 } = shown.snapshot?.data.countdown ?? {}
  const isOver = targetAt <= now
  const days = daysUntil(date, now)
  setText(element('countdownLabel'), label ? (isOver ? label : `距${label}`) : '倒计时')
  element('countdownLabel').title = label ?? ''
  setText(element('countdownDays'), label ? (isOver ? '已到时间' : `${days}`) : '')
  element('countdownUnit').hidden = !label || isOver
  setText(element('countdownDate'), label ? [date.replaceAll('-', '.'), time].filter(Boolean).join(' ') : '请设置事项和时间')
  element('countdown').classList.toggle('expired', isOver)

  const track = element('countdownProgress')
  track.hidden = element('countdown').hidden || !(progressStartedAt > 0 && targetAt > progressStartedAt)
  if (track.hidden) return
  const { ratio, percent, color } = remaining(progressStartedAt, targetAt, now)
  track.setAttribute('aria-valuenow', `${percent}`)
  const fill = track.firstElementChild as HTMLElement
  assign(fill.style, { transform: `scaleX(${ratio.toFixed(3)})`, background: color })
}
