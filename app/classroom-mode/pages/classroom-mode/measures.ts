import { html, nothing, type TemplateResult } from 'lit-html'
import type { ClassroomMode } from '../../../desktop/shared/classroom-modes'
import type { EvaluationTick } from '../../shared/classroom-evaluation'
import type { ClassroomProgress } from '../../shared/classroom-session'
import { roundTo } from '../../shared/quantile'
import { type Heard, ISSUE_TEXT } from './listening'
import type { MicrophoneState } from './room-microphone'

// The measures beside the picture: the time, the score, and how loud it is now.

const two = (value: number) => String(value).padStart(2, '0')

function elapsed(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000))
  return [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60].map(two).join(':')
}

export function clockView(time: string, heard: Heard | undefined, now: number) {
  return html`
    <time>${time}</time>
    <p><b class="numbers">${elapsed(now - (heard?.since ?? now))}</b><span>${heard?.session.window.label ?? ''}</span></p>`
}

export function scoreView(mode: ClassroomMode, heard: Heard | undefined) {
  const summary = heard?.evaluation.summary()
  const { score = null, intensity = null, continuity = null, stability = null, validSeconds = 0, coverage = 0 } = summary ?? {}
  const seconds = Math.floor(validSeconds)
  const isQuiet = mode === 'study'
  const dimensions = [
    [isQuiet ? '安静范围' : '适宜强度', intensity],
    [isQuiet ? '安静持续性' : '持续性', continuity],
    ['声音稳定性', stability],
  ] as const
  return html`
    <h2>${isQuiet ? '安静得分' : '课堂得分'}</h2>
    <strong class="numbers ${score === null ? 'none' : score === 100 ? 'full' : ''}">${score ?? '—'}</strong>
    <dl>${dimensions.map(
      ([label, value]) => html`<div><dt>${label}</dt><dd class="numbers">${value === null ? '—' : `${roundTo(value)}%`}</dd></div>`,
    )}</dl>
    <p class="note">${
      score === null ? `有效 ${seconds} 秒 · 满 60 秒且覆盖率达 70% 后评分` : `有效检测 ${seconds} 秒 · 覆盖率 ${roundTo(coverage * 100)}%`
    }</p>`
}

/** How the room sounds, in a word or two. */
function soundOf(mode: ClassroomMode, { valid, issue, loud, active, activityDetected }: EvaluationTick): { text: string; tone: string } {
  if (!valid)
    return { text: issue ? ISSUE_TEXT[issue] : '', tone: ['paused', 'baseline', 'warming'].includes(issue ?? '') ? 'faint' : 'warn' }
  if (loud) return { text: '声音偏高', tone: 'warn' }
  if (active) return { text: mode === 'study' ? '安静' : '强度适宜', tone: '' }
  return { text: activityDetected ? '声音偏低' : '未检测到持续声音起伏', tone: 'faint' }
}

export function levelView(
  mode: ClassroomMode,
  {
    last,
    microphone,
    state,
    enlarge,
  }: {
    last: EvaluationTick | undefined
    microphone: MicrophoneState
    state: Pick<ClassroomProgress, 'state' | 'reason'>
    enlarge: TemplateResult
  },
) {
  const { text, tone } = last ? soundOf(mode, last) : { text: state.reason, tone: microphone.phase === 'failed' ? 'danger' : 'faint' }
  const overload = last?.overload ? '输入偏强，请留意录音增益' : ''
  return html`<header><h2>${mode === 'study' ? '当前环境声音' : '当前声音'}</h2>
      <strong class="numbers">${last?.percent ?? '—'}<small>%</small></strong>${enlarge}</header>
    <p class="pill ${tone}">${text}</p>${overload ? html`<p class="note">${overload}</p>` : nothing}`
}
