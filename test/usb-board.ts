import { spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Socket } from 'node:net'
import { createInterface } from 'node:readline'
import { fields, text } from '../app/desktop/shared/read'
import { patienceMs } from '../school/patience'
import type { Room } from './room'

/** What `udevadm` tells of each board that is plugged in. */
const listed = new WeakMap<Room, Map<string, string>>()

/**
 * A receiver at a USB cable, as its firmware behaves. Its port is a pseudo-terminal that `script` holds open; what lists the
 * ports of a Linux PC is played too. It has an address of its own on the classroom's network.
 */
export function createUsbBoard(room: Room, { deviceId = 'TVR-BOARD-1', serialNumber = '0001', ip = '192.168.1.40' } = {}) {
  const told: Record<string, unknown>[] = []
  const hearers = new Set<() => void>()
  let token = ''
  let terminal: ReturnType<typeof spawn> | undefined
  let port = ''

  const ports = listed.get(room) ?? new Map<string, string>()
  if (!listed.has(room)) room.programs.answer('udevadm', () => [...ports.values()].join('\n'))
  listed.set(room, ports)

  const say = (message: object) =>
    terminal?.stdin?.write(`${JSON.stringify({ protocol: 2, deviceId, ...(token && { token }), ...message })}\r\n`)
  const status = () => say({ type: 'status', kind: 'ESP32', firmware: '2.4.0', capabilities: ['teacher', 'usb', 'target-class'], ip })

  function obey(message: Record<string, unknown>): void {
    const { cmd, requestId } = message
    if (cmd === 'status') return void status()
    if (cmd === 'bind') token = text(message.token)
    if (cmd === 'unbind') token = ''
    if (cmd === 'network-scan') say({ type: 'diagnostics', requestId, success: true, wifiStatus: 3, networkCount: 4, ip })
    else if (cmd) say({ type: cmd === 'configure' ? 'configured' : 'result', requestId, success: true })
  }

  return {
    deviceId,
    say,
    port: () => port,
    async plugIn(): Promise<void> {
      // The terminal says its name first, which nobody must read as an answer of the board.
      const command = 'tty; stty raw -echo; exec sleep 100000'
      terminal = spawn('script', ['--quiet', '--flush', '--command', command, '/dev/null'], { stdio: ['pipe', 'pipe', 'ignore'] })
      // A failed test leaves the board plugged in, which must not keep the test from ending.
      terminal.unref()
      for (const end of [terminal.stdin, terminal.stdout] as Socket[]) end.unref()
      const lines = createInterface({ input: terminal.stdout as NodeJS.ReadableStream })
      const [name] = await once(lines, 'line', { signal: AbortSignal.timeout(patienceMs) })
      port = String(name).trim()
      const about = ['ID_VENDOR_ID=1a86', 'ID_MODEL_ID=7523', 'ID_VENDOR_ENC=QinHeng', `ID_SERIAL_SHORT=${serialNumber}`]
      const device = ['P: /devices/usb1/tty', 'N: ttyUSB0', `E: DEVNAME=${port}`, ...about.map((line) => `E: ${line}`), '']
      ports.set(deviceId, device.join('\n'))
      lines.on('line', (line) => {
        if (!line.startsWith('{')) return
        const message = fields(JSON.parse(line)) as Record<string, unknown>
        told.push(message)
        obey(message)
        for (const hear of hearers) hear()
      })
    },
    async unplug(): Promise<void> {
      ports.delete(deviceId)
      const ended = terminal && once(terminal, 'close')
      terminal?.kill('SIGKILL')
      await ended
    },
    /** The first message from the PC that is accepted, as soon as it has come. */
    async whenTold(accept: (message: Record<string, unknown>) => boolean): Promise<Record<string, unknown>> {
      const until = Date.now() + patienceMs
      for (;;) {
        const found = told.find(accept)
        if (found) return found
        if (Date.now() > until) throw new Error(`The board waited in vain; it was told: ${JSON.stringify(told.slice(-5))}`)
        await new Promise<void>((resolve) => {
          const hear = () => {
            hearers.delete(hear)
            clearTimeout(timer)
            resolve()
          }
          const timer = setTimeout(hear, 200)
          hearers.add(hear)
        })
      }
    },
  }
}
