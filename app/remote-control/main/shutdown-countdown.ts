import { type Clock, every, timeOfDay } from '../../desktop/main/clock'
import { failure, type Outcome } from '../../desktop/shared/outcome'
import {
  type CancelReason,
  type RemoteShutdownPlan,
  SHUTDOWN_COUNTDOWN_SECONDS,
  type ShutdownConfirmationPayload,
} from '../shared/shutdown'

const COUNTDOWN_MS = SHUTDOWN_COUNTDOWN_SECONDS * 1000
/** A PC that was busy or asleep for longer is not shut down any more: somebody may use it by now. */
const LATEST_MS = 30_000
/** A PC that still runs by then was kept on by one of its programs, or by somebody who has to save something. */
const LONGEST_SHUTDOWN_MS = 180_000
/** Timers and clocks do not agree to the millisecond. */
const EARLIEST_MS = -1000

const CHANGED = '设备状态或计划已变更，关机倒计时已取消'
const CANCELLED = '已取消远程关机倒计时'
const reasons: Record<CancelReason, string> = {
  cancelled_by_user: CANCELLED,
  remote: CANCELLED,
  local: CANCELLED,
  rescheduled: '预约已改期，原关机倒计时已取消',
  expired_or_changed: CHANGED,
  class_changed: CHANGED,
  logout: CHANGED,
  system_suspend: CHANGED,
}
/** Reasons for which the canceller itself tells the school. */
const TOLD_BY_CALLER: readonly CancelReason[] = ['remote', 'local', 'rescheduled']

export interface ShutdownCountdownNeeds {
  clock: Clock
  getScope: () => string
  isCurrent: (plan: RemoteShutdownPlan) => boolean
  /** Tells the state every second, and brings the countdown to the front. */
  publish: (state: ShutdownConfirmationPayload) => void
  /** Tells the settings centre that something has changed. */
  onChange: () => void
  tellSchool: () => void
  shutDown: () => Promise<Outcome>
}

/** Two minutes in which anybody in the classroom can keep the PC running. */
export function createShutdownCountdown(needs: ShutdownCountdownNeeds) {
  const { clock, getScope } = needs
  let state: Pick<ShutdownConfirmationPayload, 'phase' | 'message'> = { phase: 'idle', message: '' }
  /** Each countdown has a new record, so that the timers of an earlier one find that theirs is gone. `endsAt` is by the steady clock. */
  let running: { scope: string; plan?: RemoteShutdownPlan; endsAt: number; stop: () => void } | null = null

  const deadline = () => (running ? timeOfDay(clock, running.endsAt) : 0)
  const payload = (): ShutdownConfirmationPayload => {
    const left = running ? running.endsAt - clock.steadyNow() : 0
    return { ...state, deadline: deadline(), remainingSeconds: Math.max(0, Math.ceil(left / 1000)) }
  }

  function enter(phase: ShutdownConfirmationPayload['phase'], message: string, reason?: CancelReason): void {
    state = { phase, message }
    needs.publish(reason ? { ...payload(), reason } : payload())
  }

  function end(): void {
    running?.stop()
    running = null
  }

  function cancelPendingShutdownConfirmation(reason: CancelReason = 'cancelled_by_user'): Outcome<{ reason: CancelReason }> {
    if (!running) return failure('当前没有待确认的关机操作')
    end()
    enter('cancelled', reasons[reason], reason)
    needs.onChange()
    if (!TOLD_BY_CALLER.includes(reason)) needs.tellSchool()
    return { success: true, message: '已取消远程关机', reason }
  }

  async function executeConfirmedShutdown(): Promise<void> {
    if (!running) return
    const { scope, plan, endsAt } = running
    const late = clock.steadyNow() - endsAt
    const isWanted = getScope() === scope && (!plan || needs.isCurrent(plan))
    if (!isWanted || late < EARLIEST_MS || late > LATEST_MS) return void cancelPendingShutdownConfirmation('expired_or_changed')
    end()
    enter('executing', '倒计时已结束，正在执行关机操作…')
    const done = await needs.shutDown()
    if (!done.success) return enter('error', done.message)
    clock.after(LONGEST_SHUTDOWN_MS, () => state.phase === 'executing' && enter('error', '电脑没有关机，请保存文件后手动关机。'))
  }

  return {
    state: payload,
    /** Begins a countdown for a plan that is due or, without one, at a teacher's command. A countdown that runs begins anew. */
    scheduleShutdownConfirmation(plan?: RemoteShutdownPlan): Outcome<{ pending: true; countdownSeconds: number }> {
      const scope = getScope()
      if (!scope || (plan && (plan.scope !== scope || !needs.isCurrent(plan)))) {
        return failure('关机计划的班级或版本已变更')
      }
      const isRestart = running !== null
      end()
      const stopWaiting = clock.after(COUNTDOWN_MS, () => void executeConfirmedShutdown())
      const stopTicking = every(clock, 1000, () => {
        if (getScope() !== scope) cancelPendingShutdownConfirmation('class_changed')
        else needs.publish(payload())
      })
      running = {
        scope,
        plan,
        endsAt: clock.steadyNow() + COUNTDOWN_MS,
        stop() {
          stopWaiting()
          stopTicking()
        },
      }
      enter('pending', `已收到远程关机请求，如未在本机取消，设备将在 ${SHUTDOWN_COUNTDOWN_SECONDS} 秒后自动关机。`)
      needs.onChange()
      return {
        success: true,
        pending: true,
        countdownSeconds: SHUTDOWN_COUNTDOWN_SECONDS,
        message: isRestart
          ? `关机倒计时已重新开始，持续 ${SHUTDOWN_COUNTDOWN_SECONDS} 秒，可在本机取消。`
          : `电脑端已弹出 ${SHUTDOWN_COUNTDOWN_SECONDS} 秒关机确认，可在本机取消。`,
      }
    },
    cancelPendingShutdownConfirmation,
    /** Whether a countdown runs, or Windows is shutting down. */
    isUnderWay: () => running !== null || state.phase === 'executing',
    /** Null unless a countdown of this class runs. */
    deadline: () => (running && running.scope === getScope() ? deadline() : null),
    stop: end,
  }
}
