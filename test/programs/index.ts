import { EventEmitter, once } from 'node:events'
import { copyFileSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { PassThrough } from 'node:stream'
import { patienceMs } from '../../school/patience'
import { type Answer, features, type ProgramCall, type Said } from './answers'
import { installApplications } from './applications'

const plain = (program: string) => program.replace(/\.exe$/i, '')

/**
 * The programs of a PC that is only played: each does nothing but note what it was told and say what `answers.ts` has for
 * it. They lie in `folder`, where the browser shell finds them.
 */
export async function openPrograms(folder: string, { windows = false, hear = (_call: ProgramCall) => {} } = {}) {
  const programs = join(folder, 'programs')
  const calls: ProgramCall[] = []
  const news = new EventEmitter()
  const answers = features.flatMap((create) => Object.entries(create()))

  rmSync(programs, { recursive: true, force: true })
  mkdirSync(programs, { recursive: true })
  // Windows finds a program without its ending too.
  for (const name of new Set(answers.flatMap(([name]) => [name, plain(name)]))) {
    copyFileSync('test/programs/program.js', join(programs, name))
  }

  if (windows) installApplications(folder)

  /** The process ids of the programs that still have something to say or to hear. */
  const busy = new Set<number>()
  const sockets = new Set<Socket>()
  const server = createServer((socket) => {
    sockets.add(socket)
    socket.on('close', () => sockets.delete(socket))
    // The client may end a program in the middle of a word.
    socket.on('error', () => {})
    serve(socket)
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  writeFileSync(join(programs, 'port'), String((server.address() as AddressInfo).port))

  function serve(socket: Socket) {
    const input = new PassThrough()
    let call: ProgramCall | undefined
    const said = createInterface(socket)
    said.on('close', () => input.end())
    said.on('error', () => {})
    said.on('line', (text) => {
      const message = JSON.parse(text)
      if (!call) {
        call = {
          ...message,
          program: plain(message.program),
          script: scriptOf(message.args),
          input: '',
          lines: () => createInterface(input),
        }
        calls.push(call as ProgramCall)
        hear(call as ProgramCall)
        busy.add(message.pid)
        void reply(call as ProgramCall, (answer) => {
          if (answer.code !== undefined) busy.delete(message.pid)
          if (socket.writable) socket.write(`${JSON.stringify(answer)}\n`)
        })
      } else if (message.inputEnded) input.end()
      else {
        call.input += message.input
        input.write(message.input)
      }
      news.emit('told')
    })
  }

  async function reply(call: ProgramCall, say: (said: { output?: string; errors?: string; code?: number }) => void) {
    try {
      const said = await answerOf(call)
      if (typeof said === 'string') return say({ output: said, code: 0 })
      if (!(Symbol.asyncIterator in said)) return say({ code: 0, ...said })
      for await (const output of said) say({ output })
      say({ code: 0 })
    } catch (error) {
      say({ errors: String(error), code: 1 })
    }
  }

  async function answerOf(call: ProgramCall): Promise<Said> {
    for (const [name, answer] of answers) {
      const said = plain(name) === call.program ? await answer(call) : undefined
      if (said !== undefined) return said
    }
    return { errors: `Nobody answers for ${call.program}`, code: 1 }
  }

  const told = (program: string) => calls.filter((call) => call.program === plain(program))

  return {
    /** What a client needs to find these programs, and with `windows` to take the PC for one that has Windows. */
    environment: {
      BROWSER_SHELL_PROGRAMS: programs,
      LOCAL_AI_PYTHON: join(programs, 'person-count'),
      ...(windows && {
        BROWSER_SHELL_PLATFORM: 'win32',
        ProgramFiles: join(folder, 'Program Files'),
        'ProgramFiles(x86)': join(folder, 'Program Files (x86)'),
        APPDATA: join(folder, 'AppData/Roaming'),
        LOCALAPPDATA: join(folder, 'AppData/Local'),
      }),
    } as Record<string, string>,
    folder: programs,
    /** Whether this program is up and at work, rather than about to begin or to end. */
    isBusy: (pid: number) => busy.has(pid),
    /** All that a program was told so far, one entry for each time it ran. */
    told,
    /** The first call of a program that `accept` takes, as soon as it has come. */
    async whenTold(program: string, accept: (call: ProgramCall) => boolean = () => true): Promise<ProgramCall> {
      const signal = AbortSignal.timeout(patienceMs)
      for (;;) {
        const found = told(program).find(accept)
        if (found) return found
        await once(news, 'told', { signal }).catch(() => {
          throw new Error(`${program} waited ${patienceMs} ms in vain; these ran: ${calls.map(describeCall).join('; ')}`)
        })
      }
    },
    /** From now on this answers for a program, before all others. */
    answer: (program: string, answer: Answer) => void answers.unshift([program, answer]),
    async close() {
      for (const socket of sockets) socket.destroy()
      server.close()
      await once(server, 'close')
    },
  }
}

/** A call in one line, without the classes that PowerShell is given to compile. */
export const describeCall = ({ program, args, script }: ProgramCall) =>
  `${program} ${script.replace(/@'\n[\s\S]*?\n'@/g, "'…'") || args.join(' ')}`

/** What PowerShell is told to run; empty for any other program. */
export function scriptOf(args: readonly string[]): string {
  const at = args.findIndex((arg) => /^-enc/i.test(arg))
  return at < 0 ? '' : Buffer.from(args[at + 1] ?? '', 'base64').toString('utf16le')
}
