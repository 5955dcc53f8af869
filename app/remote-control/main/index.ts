import { app, BrowserWindow, screen } from 'electron'
import type { Connection } from '../../connection/main/connection'
import { isTimely } from '../../connection/shared/timely'
import type { Core } from '../../desktop/main/core'
import type { MainWindowControl } from '../../desktop/main/main-window'
import type { ClientStart } from '../../desktop/main/process'
import { convertToUTF8 } from '../../desktop/main/program-output'
import { failure, type Outcome } from '../../desktop/shared/outcome'
import { firstText, firstTextIn, text } from '../../desktop/shared/read'
import { switchSetting } from '../../desktop/shared/setting'
import { type CommandMessage, parseRemoteCommandContent } from '../shared/command-content'
import { createAppLock } from './app-lock'
import { createTaskbarController, createTaskbarSwitch } from './app-lock-taskbar'
import { launchApprovedRemoteApplication } from './approved-applications'
import { createExitApproval } from './exit-approval'
import { createRemoteCommands, type RemoteCommand } from './remote-commands'
import { createRemoteShutdown } from './remote-shutdown'

const SYSTEM_COMMAND_LIMIT_MS = 30_000
const taskbarHidden = switchSetting('appLock.taskbarHidden', false)
/** How long after the start an earlier lock comes back: by then the main window is up. */
const RESTORE_LOCK_DELAY_MS = 1000

/** What teachers and those who run the school's PCs decide about this one from afar. */
export function createRemoteControl(
  core: Core,
  { start, connection, mainWindow }: { start: ClientStart; connection: Connection; mainWindow: MainWindowControl },
) {
  const { clock, settings, channels, senders, platform, runCommand, quit, supervision } = core
  const { environment, identity } = start
  const commands = createRemoteCommands({ platform, readAuthData: connection.readAuthData })
  /** What can be launched beside the programs of the PC. */
  const tools = new Map<string, RemoteCommand>()

  async function runSystemControlCommand([program, ...args]: [string, ...string[]], message: string): Promise<Outcome> {
    const failed = '系统控制执行失败'
    try {
      const { code, errors } = await runCommand(program, args, { timeoutMs: SYSTEM_COMMAND_LIMIT_MS })
      if (code === 0) return { success: true, message }
      return failure(convertToUTF8(errors, platform).trim() || failed)
    } catch (error) {
      return failure((error as Error).message || failed)
    }
  }

  createExitApproval(core, { connection, mainWindow })
  const shutdown = createRemoteShutdown(core, {
    connection,
    shutDown: () => runSystemControlCommand(['shutdown.exe', '/s', '/t', '0'], 'Shutdown command sent'),
  })
  const taskbar = createTaskbarController({
    clock,
    apply: createTaskbarSwitch(core),
    wasHidden: settings.get(taskbarHidden),
    keepHidden: (isHidden) => settings.set(taskbarHidden, isHidden),
  })
  void app.whenReady().then(taskbar.restore)
  const appLock = createAppLock({
    ...core,
    screen,
    focusedWindow: BrowserWindow.getFocusedWindow,
    mainWindow,
    locked: supervision.tellLocked,
    unlocked: supervision.tellUnlocked,
    taskbar,
    masterCode: environment.DESKTOP_APP_LOCK_MASTER_UNLOCK_CODE || identity.appLockMasterUnlockCode,
  })
  supervision.takeOver({ isLocked: appLock.isLocked })
  channels.hear('app-lock-touched', senders.page('app-lock'), connection.connectSooner)
  core.stage.report(() => (appLock.isLocked() ? [{ kind: 'lock', origin: 'live', state: 'shown' }] : []))
  connection.onLogin('restored', () => void clock.after(RESTORE_LOCK_DELAY_MS, appLock.restorePersistedAppLockMode))
  connection.onLogin('entered', appLock.forgetPersistedAppLockMode)
  connection.onLogin('left', appLock.letMainWindowClose)
  connection.onLogin('loggedOut', appLock.followLogout)
  function endHopelessLock(refusedMs: number): void {
    if (!appLock.isHopeless(refusedMs)) return
    appLock.unlock()
    connection.endLogin({ message: '学校不再接受本班原来的登录', detail: '锁屏已解除。请用新的班级口令登录，或由班主任扫码登录。' })
  }
  // No phone reaches such a class any more, and the code may be a summer old. At a start, the lock may be just about to come back.
  connection.onGateway('loginRefused', (refusedMs) => void clock.after(RESTORE_LOCK_DELAY_MS, () => endHopelessLock(refusedMs)))
  quit.restoreAtQuit(appLock.giveScreenBack)

  commands.onCommand('schedule_shutdown', (message) => {
    const wanted = parseRemoteCommandContent(message)
    return isTimely(wanted.issuedAt, connection.schoolTime()) ? shutdown.schedule(wanted) : failure('关机预约指令已过期，请重新操作')
  })
  commands.onCommand('cancel_shutdown_schedule', shutdown.cancel)

  if (platform === 'win32') {
    const wanted: Record<string, RemoteCommand> = {
      lock_app(message) {
        const given = [message, parseRemoteCommandContent(message)]
        const either = (...names: string[]) => firstTextIn(given, ...names)
        return appLock.lock({
          unlockCode: either('unlockCode', 'unlock_code'),
          classId: either('classId', 'class_id'),
          requestId: text(message.id),
        })
      },
      unlock_app: appLock.unlock,
      lock_system: () => runSystemControlCommand(['rundll32.exe', 'user32.dll,LockWorkStation'], 'System lock executed'),
      shutdown_system: shutdown.now,
    }
    for (const [name, run] of Object.entries(wanted)) commands.onCommand(name, run)

    const toolOf = (message: CommandMessage) =>
      (firstText(parseRemoteCommandContent(message), 'appId', 'app_id') || firstText(message, 'appId')).toLowerCase()
    commands.onCommand(
      'launch_app',
      (message) => {
        const tool = tools.get(toolOf(message))
        if (tool) return tool(message)
        const appId = firstText(message, 'appId', 'app_id') || toolOf(message)
        return launchApprovedRemoteApplication(appId.toLowerCase(), environment)
      },
      { checksClass: (message) => tools.has(toolOf(message)) },
    )
  }

  return {
    ...commands,
    /** A feature of the client that teachers launch like a program, by this id. It compares the class by itself. */
    onLaunch: (appId: string, run: RemoteCommand) => void tools.set(appId, run),
  }
}

export type RemoteControl = ReturnType<typeof createRemoteControl>
