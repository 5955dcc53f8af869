import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { join, win32 } from 'node:path'
import type { TaskState } from '../shared/channels'
import { readByScheduler } from './task-scheduler'
import type { WindowsCommand } from './windows-command'

/** By this argument a start knows that Windows made it, not a person. */
export const UNATTENDED = '--tvr-unattended-startup'

export interface LogonTaskNeeds {
  run: WindowsCommand
  /** The name of the client's entries on this PC. */
  startupName: string
  executable: string
  userData: string
}

/** Somebody else's task has the name of ours. */
export class TaskNameConflict extends Error {}

export const describeStartup = (startupName: string) => `${startupName}: local unattended startup`

/** The task by which Windows starts the client at each logon of this user, whatever became of its other entries. */
export function createLogonTask({ run, startupName, executable, userData }: LogonTaskNeeds) {
  const name = `TVR-${startupName}-AutoStart`
  const description = describeStartup(startupName)
  let identity: Promise<string> | undefined

  /** The id of this user. Windows is asked for it once, and again only after a failure. */
  function currentUser(): Promise<string> {
    identity ??= run('whoami.exe', '/user', '/fo', 'csv', '/nh')
      .then((said) => {
        const [found] = /S-1-\d+(-\d+)+/.exec(said) ?? []
        if (!found) throw new Error('whoami.exe names no user')
        return found
      })
      .catch((error) => {
        identity = undefined
        throw error
      })
    return identity
  }

  /**
   * What Windows knows of the task; undefined where there is none. Only a complete list shows that: a refused question must
   * not end in somebody else's task being replaced.
   */
  async function read(): Promise<string | undefined> {
    const query = (...args: string[]) => run('schtasks.exe', '/Query', ...args).catch(() => undefined)
    const found = await query('/TN', name, '/XML')
    if (found !== undefined) return found
    const all = await query('/FO', 'CSV', '/NH')
    // `schtasks` fails at every question on a Chinese Windows 7, though it creates and deletes tasks there.
    if (all === undefined) return readByScheduler(run, name)
    if (all.toLowerCase().includes(name.toLowerCase())) throw new Error(`${name} may not be looked at`)
    return undefined
  }

  async function state(): Promise<TaskState> {
    try {
      const xml = await read()
      if (xml === undefined) return 'missing'
      const user = await currentUser()
      const [owner, who, how] = ['Description', 'UserId', 'Arguments'].map((element) => valuesOf(xml, element)[0])
      if (owner !== description || who !== user || how !== UNATTENDED) return 'conflict'
      const isOn = valuesOf(xml, 'Enabled').every((value) => value.trim().toLowerCase() === 'true')
      return isOn && isSamePath(valuesOf(xml, 'Command')[0], executable) && existsSync(executable) ? 'enabled' : 'invalid'
    } catch (error) {
      console.warn('[startup] the logon task:', error)
      return 'unavailable'
    }
  }

  return {
    state,

    async register(): Promise<void> {
      const found = await state()
      if (found === 'conflict') throw new TaskNameConflict(name)
      if (found === 'unavailable') throw new Error(`${name} cannot be looked at`)
      const file = join(userData, `tvr-startup-${process.pid}-${Date.now()}.xml`)
      try {
        writeFileSync(file, `\uFEFF${taskDefinition({ description, user: await currentUser(), executable })}`, 'utf16le')
        await run('schtasks.exe', '/Create', '/TN', name, '/XML', file, '/F')
      } finally {
        rmSync(file, { force: true })
      }
      if ((await state()) !== 'enabled') throw new Error(`${name} was created, but would not run`)
    },

    async remove(): Promise<void> {
      const found = await state()
      if (found === 'missing') return
      if (found === 'conflict' || found === 'unavailable') throw new Error(`${name} is ${found}`)
      // What counts is whether it is there afterwards.
      await run('schtasks.exe', '/Delete', '/TN', name, '/F').catch((error) => console.warn('[startup]', error))
      if ((await state()) !== 'missing') throw new Error(`${name} is still there`)
    },
  }
}

/** On Windows case and the kind of slash make no difference. */
export const isSamePath = (path: string | undefined, other: string) =>
  !!path && win32.normalize(path).toLowerCase() === win32.normalize(other).toLowerCase()

const ENTITIES = { '&amp;': '&', '&lt;': '<', '&gt;': '>', '&quot;': '"', '&apos;': "'" }

const escapeXml = (value: string) =>
  value.replace(/[&<>"']/g, (sign) => Object.entries(ENTITIES).find(([, meant]) => meant === sign)?.[0] ?? sign)

const valuesOf = (xml: string, element: string): string[] =>
  [...xml.matchAll(new RegExp(`<${element}>([^<]*)</${element}>`, 'g'))].map(([, value = '']) =>
    value.replace(/&(amp|lt|gt|quot|apos);/g, (entity) => ENTITIES[entity as keyof typeof ENTITIES]),
  )

/** The definition of the task. It waits a while after the logon, when a classroom's PC has much to do. */
function taskDefinition(task: { description: string; user: string; executable: string }): string {
  const [description, user, command, folder] = [task.description, task.user, task.executable, win32.dirname(task.executable)].map(escapeXml)
  return `<?xml version="1.0" encoding="UTF-16"?>
<Task version="1.2" xmlns="http://schemas.microsoft.com/windows/2004/02/mit/task">
  <RegistrationInfo><Description>${description}</Description></RegistrationInfo>
  <Triggers>
    <LogonTrigger><Enabled>true</Enabled><UserId>${user}</UserId><Delay>PT15S</Delay></LogonTrigger>
  </Triggers>
  <Principals>
    <Principal id="CurrentUser">
      <UserId>${user}</UserId><LogonType>InteractiveToken</LogonType><RunLevel>LeastPrivilege</RunLevel>
    </Principal>
  </Principals>
  <Settings>
    <MultipleInstancesPolicy>IgnoreNew</MultipleInstancesPolicy>
    <DisallowStartIfOnBatteries>false</DisallowStartIfOnBatteries>
    <StopIfGoingOnBatteries>false</StopIfGoingOnBatteries>
    <StartWhenAvailable>true</StartWhenAvailable>
    <RunOnlyIfNetworkAvailable>false</RunOnlyIfNetworkAvailable>
    <Enabled>true</Enabled>
    <ExecutionTimeLimit>PT0S</ExecutionTimeLimit>
  </Settings>
  <Actions Context="CurrentUser">
    <Exec><Command>${command}</Command><Arguments>${UNATTENDED}</Arguments><WorkingDirectory>${folder}</WorkingDirectory></Exec>
  </Actions>
</Task>
`
}
