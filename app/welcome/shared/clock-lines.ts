import { chinaDate, chinaDateTime, chinaWeekday } from '../../desktop/shared/china-time'
import { countdown, timeLeft } from '../../widgets/shared/countdown'
import type { ExamCountdownSettings } from '../../widgets/shared/countdown-settings-model'

/** 2025年6月20日星期五 */
export function dateLine(at: number): string {
  const [year, month, day] = chinaDate(at).split('-').map(Number)
  return `${year}年${month}月${day}日星期${'一二三四五六日'[chinaWeekday(at) - 1]}`
}

let lunarCalendar: Intl.DateTimeFormat | undefined

/** 农历闰6月1; empty where the platform does not know that calendar. */
export function getLunarDate(at: number): string {
  try {
    // Made once: it takes as long as all the rest of the clock.
    lunarCalendar ??= new Intl.DateTimeFormat('zh-u-ca-chinese', { month: 'numeric', day: 'numeric', timeZone: 'Asia/Shanghai' })
    const parts = lunarCalendar.formatToParts(at)
    const part = (wanted: string) => parts.find(({ type }) => type === wanted)?.value
    const [month, day] = [part('month'), part('day')]
    return month && day ? `农历${month}月${day}` : ''
  } catch {
    return ''
  }
}

export type CountdownLines = { label: string; days: string; note: string }

/** The exam countdown in words. */
export function countdownLines(settings: ExamCountdownSettings, at: number): CountdownLines {
  const target = countdown(settings, at)
  if (!target) return { label: '考试倒计时', days: '--', note: settings.enabled ? '请先设置倒计时事项、日期和时间' : '未启用倒计时' }
  const { days, hours, minutes } = timeLeft(target.targetAt, at)
  return { label: target.label, days: String(days), note: `还剩 ${hours} 小时 ${minutes} 分钟` }
}

/** 08:05:09 */
export const timeLine = (at: number) => chinaDateTime(at).slice(-8)
