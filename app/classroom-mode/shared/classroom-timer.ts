import type { Outcome } from '../../desktop/shared/outcome'
import { failure } from '../../desktop/shared/outcome'
import { fields } from '../../desktop/shared/read'
import { isWhole } from './classroom-schedule'

/** A countdown for the class: how it stands at this moment. */
export interface ClassroomTimerState {
  status: 'ready' | 'running' | 'paused' | 'finished'
  totalMs: number
  remainingMs: number
  /** `setup`: somebody chooses a time. `compact`: small, at the screen's corner. `full`: on the whole screen. */
  mode: 'setup' | 'compact' | 'full'
}

export type ClassroomTimerAction =
  | { action: 'start'; seconds: number; compact?: boolean }
  | { action: 'add'; seconds: number }
  | { action: 'fullscreen'; enabled: boolean }
  | { action: 'pause' | 'resume' | 'restart' | 'settings' | 'close' }

const USUAL_MS = 5 * 60_000
const LONGEST_HOURS = 24
const LONGEST_SECONDS = LONGEST_HOURS * 3600

/** Counts down by a clock that nobody can set. Nothing ticks: `snapshot` works out how much time is left. */
export function createTimer(now: () => number) {
  let totalMs = USUAL_MS
  let remainingMs = USUAL_MS
  let endsAt: number | undefined
  let status: ClassroomTimerState['status'] = 'ready'

  function snapshot() {
    if (endsAt !== undefined) {
      remainingMs = Math.max(0, endsAt - now())
      if (!remainingMs) stop('finished')
    }
    return { status, totalMs, remainingMs }
  }

  function run(ms: number): void {
    remainingMs = ms
    endsAt = now() + ms
    status = 'running'
  }

  function stop(next: typeof status): void {
    endsAt = undefined
    status = next
  }

  return {
    snapshot,
    /** An action that fails changes nothing. */
    act(given: unknown): Outcome {
      const { action, seconds } = fields(given)
      snapshot()
      if (action === 'start') {
        if (!isWhole(seconds, 1, LONGEST_SECONDS)) return failure(`请输入1秒至${LONGEST_HOURS}小时的时长`)
        totalMs = seconds * 1000
        run(totalMs)
      } else if (action === 'add') {
        if (!isWhole(seconds, 1, LONGEST_SECONDS)) return failure(`请输入1秒至${LONGEST_HOURS}小时的追加时长`)
        if (status === 'ready') return failure('请先开始倒计时')
        if (totalMs + seconds * 1000 > LONGEST_SECONDS * 1000) return failure(`累计倒计时时长不能超过${LONGEST_HOURS}小时`)
        totalMs += seconds * 1000
        if (status === 'paused') remainingMs += seconds * 1000
        else run(remainingMs + seconds * 1000)
      } else if (action === 'pause') {
        if (status === 'running') stop('paused')
      } else if (action === 'resume') {
        if (status === 'paused') run(remainingMs)
      } else if (action === 'restart') run(totalMs)
      else if (action === 'settings') {
        stop('ready')
        remainingMs = totalMs
      } else return failure('倒计时操作无效')
      return { success: true }
    },
  }
}
