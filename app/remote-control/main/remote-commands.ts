import type { Connection } from '../../connection/main/connection'
import type { Core } from '../../desktop/main/core'
import { failure, type Outcome } from '../../desktop/shared/outcome'
import { firstText, text } from '../../desktop/shared/read'
import { type CommandMessage, parseRemoteCommandContent } from '../shared/command-content'

/** Carries a teacher's command out. Only a failure has to be told; the teacher reads its message. */
export type RemoteCommand = (message: CommandMessage) => Promise<Outcome | undefined> | Outcome | undefined

export interface RemoteCommandOptions {
  /** For which messages the command compares the class by itself, and refuses in words of its own. */
  checksClass?: (message: CommandMessage) => boolean
}

/**
 * What teachers decide about this PC from afar. Whoever delivers a command sees to it that it runs once, and tells the
 * teacher how it ended.
 */
export function createRemoteCommands({ platform, readAuthData }: Pick<Core, 'platform'> & Pick<Connection, 'readAuthData'>) {
  const commands = new Map<string, { run: RemoteCommand; checksClass: (message: CommandMessage) => boolean }>()

  /** A PC may have changed its class since the teacher chose it; a command that names none is for whichever it has. */
  function isForAnotherClass(message: CommandMessage): boolean {
    const own = text(readAuthData()?.classId)
    const named = [message, parseRemoteCommandContent(message)].map((record) => firstText(record, 'classId', 'class_id'))
    return named.some((classId) => classId !== '' && classId !== own)
  }

  return {
    /**
     * Each feature offers the commands that it carries out, by the very names that the school sends. A command that needs
     * Windows is offered only there.
     */
    onCommand(name: string, run: RemoteCommand, { checksClass = () => false }: RemoteCommandOptions = {}): void {
      if (commands.has(name)) throw new Error(`Two features carry out ${name}`)
      commands.set(name, { run, checksClass })
    },
    async executeRemoteSystemControlAction(action: string, message: CommandMessage): Promise<Outcome> {
      const command = commands.get(action)
      if (!command) return failure(platform === 'win32' ? '未知系统控制动作' : '当前设备暂不支持此系统控制操作。')
      if (!command.checksClass(message) && isForAnotherClass(message)) return failure('此指令发给了其他班级，本机未执行')
      return (await command.run(message)) ?? { success: true }
    },
  }
}

export type RemoteCommands = ReturnType<typeof createRemoteCommands>
