import { type ChildProcess, spawn } from 'node:child_process'
import { type Fields, isFields } from '../shared/read'
import type { Clock } from './clock'
import { ANSWER, FOREGROUND_WINDOW_PROBE_SCRIPT } from './foreground-script'
import { scriptArguments } from './power-shell'

const TIMEOUT_MS = 6000
const IDLE_MS = 15_000
const RETRY_MS = 30_000
const LONGEST_LINE = 65_536

const startPowerShell = () =>
  spawn('powershell.exe', scriptArguments(FOREGROUND_WINDOW_PROBE_SCRIPT), { windowsHide: true, stdio: ['pipe', 'pipe', 'ignore'] })

/**
 * Tells which window of the PC is in front of all others. One PowerShell lives on and answers again and again: to start it
 * takes a second of the processor.
 */
export function createForegroundWindowProbe({ clock, launch = startPowerShell }: { clock: Clock; launch?: () => ChildProcess }) {
  let worker: ChildProcess | null = null
  let waiting: { answer: Promise<Fields | null>; give: (snapshot: Fields | null) => void } | null = null
  /** Cancels the wait for an answer, or for the next question. */
  let cancelTimer = () => {}
  let rests = false

  function stop(): void {
    cancelTimer()
    const ended = worker
    worker = null
    waiting?.give(null)
    waiting = null
    ended?.kill()
  }

  function fail(failed: ChildProcess | null, reason: unknown): void {
    if (failed !== worker) return
    console.warn('[teaching-mode] the foreground window is not known:', reason)
    rests = true
    clock.after(RETRY_MS, () => {
      rests = false
    })
    stop()
  }

  function start(): void {
    const started = launch()
    worker = started
    let said = ''
    started.on('error', (error) => fail(started, error))
    started.on('exit', (code) => fail(started, `ended with ${code}`))
    // PowerShell may end while it is asked.
    started.stdin?.on('error', (error) => fail(started, error))
    started.stdout?.setEncoding('utf8').on('data', (text: string) => {
      const lines = (said + text).split('\n')
      said = lines.pop() ?? ''
      if (said.length > LONGEST_LINE) return fail(started, 'it does not stop talking')
      for (const line of lines) if (started === worker && line.startsWith(ANSWER)) take(line.slice(ANSWER.length))
    })
  }

  function take(answer: string): void {
    const snapshot = parsed(answer)
    if (snapshot === undefined) return void fail(worker, answer)
    cancelTimer()
    cancelTimer = clock.after(IDLE_MS, stop)
    waiting?.give(isFields(snapshot) ? snapshot : null)
    waiting = null
  }

  return {
    /** Describes that window, or gives null when it can't be told now. Whoever asks meanwhile gets the same answer. */
    query(): Promise<Fields | null> {
      if (waiting) return waiting.answer
      if (rests) return Promise.resolve(null)
      let give = (_snapshot: Fields | null) => {}
      const answer = new Promise<Fields | null>((resolve) => {
        give = resolve
      })
      waiting = { answer, give }
      cancelTimer()
      cancelTimer = clock.after(TIMEOUT_MS, () => fail(worker, 'no answer'))
      try {
        if (!worker) start()
        worker?.stdin?.write('probe\n')
      } catch (error) {
        fail(worker, error)
      }
      return answer
    },
    stop,
  }
}

export type ForegroundWindowProbe = ReturnType<typeof createForegroundWindowProbe>

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
