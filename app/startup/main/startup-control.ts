import type { Clock } from '../../desktop/main/clock'
import type { Settings } from '../../desktop/main/settings'
import { normalizeStartupPreferences, type StartupPolicy } from '../../desktop/main/startup-policy'
import { failure } from '../../desktop/shared/outcome'
import type { StartupPreferences } from '../../desktop/shared/startup-preferences'
import type { SavedLoginState, StartupChange, StartupCheckStatus } from '../shared/channels'
import { type createLogonTask, TaskNameConflict } from './logon-task'
import type { createUserStartup } from './user-startup'

const BUSY = '正在处理，请稍候'
const NOT_COMPLETE = '启动设置未全部完成，请检查 Windows 任务计划程序权限或安全软件限制，并点击立即检查核对实际状态。'

export interface StartupControlNeeds {
  clock: Clock
  settings: Settings
  policy: StartupPolicy
  /** What Windows starts; undefined where this client may not change it. */
  entries?: { task: ReturnType<typeof createLogonTask>; user: ReturnType<typeof createUserStartup> }
  inspectLogin: () => SavedLoginState
  onPreferencesChanged: (preferences: StartupPreferences) => void
}

/** How the client comes up with Windows: what a teacher wants of it, and whether Windows will do so. */
export function createStartupControl({ clock, settings, policy, entries, inspectLogin, onPreferencesChanged }: StartupControlNeeds) {
  let busy = false

  async function readStartup(forceStartup: boolean): Promise<StartupCheckStatus['startup']> {
    if (!entries) {
      const ordinary = { shortcut: 'unsupported', run: 'unsupported', enabled: false } as const
      return { state: forceStartup ? 'needs-repair' : 'unsupported', ordinary, forced: 'unsupported' }
    }
    const [ordinary, task] = await Promise.all([entries.user.state(), entries.task.state()])
    const { shortcut, run } = ordinary
    const isDouble = forceStartup && shortcut === 'enabled' && run === 'enabled'
    const forced = task !== 'enabled' && isDouble ? 'user-startup' : task
    const isEnabled = forced === 'enabled' || forced === 'user-startup' || (!forceStartup && ordinary.enabled)
    const isDisabled = !forceStartup && (shortcut === 'disabled' || run === 'disabled')
    return { state: isEnabled ? 'enabled' : isDisabled ? 'disabled' : 'needs-repair', ordinary, forced }
  }

  async function check(): Promise<StartupCheckStatus> {
    const preferences = policy.get()
    const login = inspectLogin()
    const startup = await readStartup(preferences.forceStartup)
    policy.record('local-check', { loginState: login, startupState: startup.state })
    return {
      checkedAt: new Date(clock.now()).toISOString(),
      supported: entries !== undefined,
      preferences,
      startup,
      login: { state: login },
      automaticLogin: !preferences.autoLogin ? 'off' : login === 'ready' ? 'ready' : 'needs-login',
      minimized: preferences.startMinimized,
      onlineValidation: 'not-checked',
    }
  }

  /** The task needs rights that some schools take away; the user's own entries need none. */
  async function ensureForcedStartup({ task, user }: NonNullable<typeof entries>): Promise<void> {
    try {
      await task.register()
    } catch (error) {
      if (error instanceof TaskNameConflict) throw error
      console.warn('[startup] no logon task, so the entries of this user:', error)
      await user.register()
    }
  }

  async function apply({ forceStartup }: StartupPreferences, repair: boolean): Promise<void> {
    const wasForced = policy.get().forceStartup
    if (!entries) {
      if (forceStartup || wasForced) throw new Error('this client may not change what Windows starts')
      return
    }
    if (forceStartup) return ensureForcedStartup(entries)
    const found = await entries.task.state()
    if (wasForced || found === 'enabled' || found === 'invalid') await entries.task.remove()
    if (repair) await entries.user.register()
  }

  async function change(preferences: StartupPreferences, repair: boolean): Promise<StartupChange> {
    if (busy) return failure(BUSY)
    busy = true
    try {
      await apply(preferences, repair)
      settings.setSync('desktopStartup', preferences)
      onPreferencesChanged(preferences)
      const status = await check()
      policy.record('settings-saved', { loginState: status.login.state, startupState: status.startup.state })
      return { success: true, status }
    } catch (error) {
      console.error('[startup] settings not complete:', error)
      policy.record('settings-failed')
      return { success: false, message: NOT_COMPLETE, status: await check() }
    } finally {
      busy = false
    }
  }

  return {
    check,
    save: (preferences: unknown) =>
      change(
        normalizeStartupPreferences(preferences, () => policy.get().startMinimized),
        false,
      ),
    repair: () => change(policy.get(), true),
    /** At each start: what somebody has removed is made again. */
    async maintain(): Promise<void> {
      if (!entries || !policy.get().forceStartup) return
      try {
        if ((await entries.task.state()) !== 'enabled') await ensureForcedStartup(entries)
        policy.record('startup-task-checked')
      } catch (error) {
        console.error('[startup] not kept:', error)
        policy.record('startup-task-failed')
      }
    },
  }
}
