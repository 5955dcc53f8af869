import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { type Clock, every, pause } from '../../desktop/main/clock'
import { writeWhole } from '../../desktop/main/files'
import { assign } from '../../desktop/shared/assign'
import { failure, Refusal, refuse } from '../../desktop/shared/outcome'
import { type Fields, fields, isFields, number, text } from '../../desktop/shared/read'
import type { DeviceConfiguration, UsbNetworkDiagnostics, UsbPortDescriptor, UsbReceiverStatus } from '../shared/devices'
import { isDeviceId } from './device-registry'
import { refuseWith, replyOf } from './quiz-refusal'
import type { QuizService } from './quiz-service'
import type { SerialLine, SerialPorts } from './serial-ports'

const LOOK_EVERY_MS = 2000
const SILENT_AFTER_MS = 6000
const RECEIPT_MS = 8000
const VERIFY_EVERY_MS = 75
const VERIFY_MS = 5000
const LONGEST_LINE = 8192

/** A port that is open, with the board at its other end. */
interface Peer {
  path: string
  line?: SerialLine
  isOpen: boolean
  /** The beginning of a line whose end has not come yet. */
  begun: string
  /** Empty until the board has spoken. */
  id: string
  lastSeen: number
  error: string
  isBound: boolean
  /** Set when the port was opened only to see whether this device hangs there. */
  expectedId: string
  hello?: Fields
  isAnother: boolean
}

export interface UsbReceiversNeeds {
  clock: Clock
  ports: SerialPorts
  folder: string
  service: Pick<QuizService, 'serverId' | 'hardware' | 'deviceRequest' | 'teacherCommand'>
  changed: () => void
}

/** Receivers at a USB cable: what they hear goes the way of those on the network, and their settings are written here. */
export function createUsbReceivers({ clock, ports, folder, service, changed }: UsbReceiversNeeds) {
  const path = join(folder, 'usb-receivers.json')
  let remembered = readRemembered(path)
  const peers = new Map<string, Peer>()
  const opening = new Set<string>()
  const pending = new Map<string, { peer: Peer; end: (outcome: Fields | Error) => void }>()
  let stopLooking: (() => void) | undefined

  const now = () => clock.steadyNow()
  const isHeard = ({ lastSeen }: Peer) => lastSeen > 0 && now() - lastSeen < SILENT_AFTER_MS
  const say = (peer: Peer, message: object) => {
    if (peer.isOpen) peer.line?.write(`${JSON.stringify({ protocol: 2, ...message })}\n`)
  }
  const remember = (next: UsbPortDescriptor[]) => {
    remembered = next
    writeWhole(path, JSON.stringify(remembered))
  }

  /** Call when a board is silent or gone. */
  function lose(peer: Peer): void {
    if (peer.id && !peer.expectedId) service.hardware.disconnected(peer.id)
    peer.isBound = false
    peer.lastSeen = 0
  }

  async function open(port: string, expectedId = ''): Promise<Peer> {
    const peer: Peer = { path: port, isOpen: true, begun: '', id: '', lastSeen: 0, error: '', isBound: false, expectedId, isAnother: false }
    peer.line = await ports.open(port, {
      data: (text) => take(peer, text),
      failed(error) {
        peer.error = error.message
        lose(peer)
        changed()
      },
      closed() {
        peer.isOpen = false
        if (peers.get(port) !== peer) return
        lose(peer)
        peers.delete(port)
        changed()
      },
    })
    peers.set(port, peer)
    say(peer, { cmd: 'status' })
    return peer
  }

  async function connect(given: unknown, { expectedId = '', isRemembered = true } = {}): Promise<void> {
    const port = typeof given === 'string' && given.length <= 200 ? given : ''
    if (!port) refuse('串口无效')
    if (peers.has(port) || opening.has(port)) return
    opening.add(port)
    const refuseUnwanted = () => void (opening.has(port) || refuse('串口连接已取消'))
    try {
      const descriptor = (await ports.list()).find((one) => one.path === port) ?? refuse('串口已断开，请重新扫描')
      refuseUnwanted()
      await open(port, expectedId).catch((error: Error) => {
        console.warn('[quiz]', port, 'cannot be opened:', error.message)
        return refuse('无法打开 USB 串口。请关闭烧录网页或串口工具后重试')
      })
      if (!opening.has(port)) await close(port)
      refuseUnwanted()
      if (isRemembered && !remembered.some(({ path }) => path === port)) remember([...remembered, descriptor])
    } finally {
      opening.delete(port)
    }
    changed()
  }

  async function close(port: string): Promise<void> {
    opening.delete(port)
    const peer = peers.get(port)
    if (!peer) return
    peers.delete(port)
    lose(peer)
    peer.isOpen = false
    await peer.line?.close()
  }

  function take(peer: Peer, text: string): void {
    const lines = (peer.begun + text).split('\n')
    const begun = lines.pop() ?? ''
    peer.begun = begun.length > 2 * LONGEST_LINE ? begun.slice(-LONGEST_LINE) : begun
    for (const line of lines) {
      if (line.trim() && line.trim().length <= LONGEST_LINE) void hear(peer, line.trim())
    }
  }

  async function hear(peer: Peer, line: string): Promise<void> {
    let message: unknown
    try {
      message = JSON.parse(line)
    } catch {
      return
    }
    if (!isFields(message) || message.protocol !== 2) return
    const { type, requestId, eventId } = message
    if (type === 'result' || type === 'configured' || type === 'diagnostics') {
      const command = pending.get(text(requestId))
      if (command?.peer !== peer) return
      const refused = type === 'diagnostics' ? '网络扫描暂不可用，请稍后重试' : '设备保存失败'
      command.end(message.success === true ? message : new Error(text(message.message) || refused))
      changed()
      return
    }
    if (type !== 'hello' && type !== 'status' && type !== 'key' && type !== 'teacher-command') return
    try {
      await serve(peer, type, message)
    } catch (error) {
      const { status, message } = replyOf(error)
      peer.error = message
      say(peer, { type: 'ack', success: false, status, eventId, message })
    }
    if (!peer.expectedId) changed()
  }

  async function serve(peer: Peer, type: 'hello' | 'status' | 'key' | 'teacher-command', message: Fields): Promise<void> {
    const id = text(message.deviceId)
    if (!isDeviceId(id)) refuseWith(400, '设备身份无效')
    const isStatus = type === 'hello' || type === 'status'
    if (peer.expectedId) {
      if (!isStatus) return
      if (id === peer.expectedId) assign(peer, { id, lastSeen: now(), hello: message })
      else peer.isAnother = true
      return
    }
    if (peer.id && peer.id !== id) {
      lose(peer)
      refuseWith(400, 'USB设备身份发生变化')
    }
    assign(peer, { id, lastSeen: now(), error: '' })
    const connection = { transport: 'usb', path: peer.path } as const
    if (isStatus) {
      peer.hello = message
      const place = { ...connection, address: text(message.ip) }
      if (text(message.token)) {
        try {
          const session = await service.deviceRequest('heartbeat', message, place)
          peer.isBound = true
          return say(peer, { type: 'session', ...session })
        } catch (error) {
          peer.error = replyOf(error).message
        }
      }
      peer.isBound = false
      service.hardware.offer(message, place)
    } else if (type === 'key') {
      const reply = await service.deviceRequest('key', message, connection)
      peer.isBound = true
      say(peer, { type: 'ack', success: true, eventId: message.eventId, ...reply })
    } else {
      const { requestId } = message
      const result = await service.teacherCommand(message, connection).catch((error: unknown) => failure(replyOf(error).message))
      say(peer, { type: 'command-result', requestId, ...result })
    }
  }

  /** Has a board do something, and waits until it says that it has. */
  function command(cmd: string, id: string, said: object = {}, port?: string): Promise<Fields> {
    const peer = [...peers.values()].find((one) => one.id === id && (!port || one.path === port))
    if (!peer?.isOpen) return Promise.reject(new Refusal('请先连接USB设备'))
    const requestId = randomUUID()
    return new Promise<Fields>((resolve, reject) => {
      const cancel = clock.after(RECEIPT_MS, () => end(new Error('未收到设备保存回执，请保持USB连接后重试')))
      const end = (outcome: Fields | Error) => {
        cancel()
        pending.delete(requestId)
        if (outcome instanceof Error) reject(new Refusal(outcome.message))
        else resolve(outcome)
      }
      pending.set(requestId, { peer, end })
      say(peer, { cmd, requestId, ...said })
    })
  }

  const look = async (): Promise<void> => {
    for (const peer of peers.values()) {
      if (peer.lastSeen && !isHeard(peer)) {
        lose(peer)
        changed()
      }
      say(peer, { cmd: 'status' })
    }
    if (!remembered.length) return
    const listed = await ports.list().catch(() => [])
    if (!stopLooking) return
    for (const entry of [...remembered]) {
      const found = portOf(entry, listed)
      if (!found || peers.has(found.path) || opening.has(found.path)) continue
      // The board has come back at another port, so its old one is forgotten.
      if (found.path !== entry.path) remember(remembered.map((one) => (one === entry ? found : one)))
      await connect(found.path).catch(() => {})
    }
  }

  /** Finds a remembered board at its own port, or at another that nobody else has: many boards have the same serial number. */
  function portOf(entry: UsbPortDescriptor, listed: readonly UsbPortDescriptor[]): UsbPortDescriptor | undefined {
    const { serialNumber, vendorId, pnpId } = entry
    const isIt = (one: UsbPortDescriptor) => {
      if (serialNumber) return one.serialNumber === serialNumber && one.vendorId === vendorId
      return pnpId ? one.pnpId === pnpId : one.path === entry.path
    }
    const isTaken = ({ path }: UsbPortDescriptor) => peers.has(path) || remembered.some((one) => one !== entry && one.path === path)
    const fitting = listed.filter(isIt)
    return fitting.find(({ path }) => path === entry.path) ?? fitting.find((one) => !isTaken(one))
  }

  const verified = (id: string, port?: string) =>
    [...peers.values()].find((peer) => {
      return !peer.expectedId && peer.isOpen && (!port || peer.path === port) && text(peer.hello?.deviceId) === id && isHeard(peer)
    })

  return {
    list: ports.list,
    connect: (port: unknown) => connect(port),
    bind: (id: string, token: string, port?: string) => command('bind', id, { serverId: service.serverId(), token }, port),
    configure: (id: string, configuration: Partial<DeviceConfiguration>) => command('configure', id, { configuration }),
    async unbind(id: string): Promise<void> {
      if ([...peers.values()].some((peer) => peer.id === id)) await command('unbind', id)
    },
    async diagnostics(id: string): Promise<UsbNetworkDiagnostics> {
      const said = await command('network-scan', id)
      const numeric = (name: string) => number(said[name]) || 0
      return {
        success: true,
        wifiStatus: numeric('wifiStatus'),
        disconnectReason: numeric('disconnectReason'),
        networkCount: numeric('networkCount'),
        configuredSsidVisible: said.configuredSsidVisible === true,
        configuredChannel: numeric('configuredChannel'),
        configuredRssi: numeric('configuredRssi'),
        ip: text(said.ip).slice(0, 45),
      }
    },
    /** Lets go of a port until somebody connects it again: a page that writes firmware may want it. */
    async forget(port: unknown): Promise<void> {
      if (remembered.some(({ path }) => path === port)) remember(remembered.filter(({ path }) => path !== port))
      await close(text(port))
      changed()
    },
    portsOf: (id: string) => [...peers.values()].filter((peer) => peer.id === id).map(({ path }) => path),

    snapshot: (): UsbReceiverStatus[] =>
      [...peers.values()]
        .filter(({ expectedId }) => !expectedId)
        .map((peer) => {
          const { path, id, isBound, error } = peer
          return { path, id, connected: !!id && isHeard(peer), bound: isBound, error }
        }),

    hasVerifiedDevice: (id: string) => !!verified(id),
    /** Runs `action` with what the board itself has said, once it is certain which one hangs at the port. */
    async withVerifiedDevice<Done>(
      id: string,
      port: string | undefined,
      action: (hello: Fields, port: string) => Promise<Done>,
    ): Promise<Done> {
      const known = verified(id, port)
      if (known?.hello) return action(known.hello, known.path)
      if (!port) return refuse('请用 USB 数据线连接这块开发板后重试')
      if (opening.has(port) || peers.get(port)?.expectedId) refuse('该串口正在检测，请稍后重试')
      const isProbe = !peers.has(port)
      if (isProbe) await connect(port, { expectedId: id, isRemembered: false })
      const peer = peers.get(port)
      try {
        if (peer && !isProbe) say(peer, { cmd: 'status' })
        for (const until = now() + VERIFY_MS; peer?.isOpen && now() <= until; await pause(clock, VERIFY_EVERY_MS)) {
          if (peer.isAnother || (peer.id && peer.id !== id)) refuse('这个串口连接的是另一块设备，请重新选择')
          if (peer.hello && text(peer.hello.deviceId) === id && isHeard(peer)) return await action(peer.hello, port)
        }
        return refuse('未收到这块开发板的 USB 回应。请检查数据线，并关闭占用串口的烧录网页后重试')
      } finally {
        if (isProbe) await close(port)
      }
    },

    start(): void {
      if (stopLooking) return
      stopLooking = every(clock, LOOK_EVERY_MS, () => void look())
      void look()
    },
    async close(): Promise<void> {
      stopLooking?.()
      stopLooking = undefined
      for (const { end } of [...pending.values()]) end(new Error('USB接收已关闭'))
      await Promise.all([...peers.keys(), ...opening].map(close))
    },
  }
}

export type UsbReceivers = ReturnType<typeof createUsbReceivers>

function readRemembered(path: string): UsbPortDescriptor[] {
  if (!existsSync(path)) return []
  let stored: unknown
  try {
    stored = JSON.parse(readFileSync(path, 'utf8'))
  } catch {
    // The damage is told below.
  }
  if (!Array.isArray(stored)) refuse('USB设备配置损坏，已保留原文件')
  return stored.map((entry) => {
    const { path, manufacturer, serialNumber, vendorId, productId, pnpId } = fields(entry)
    return {
      path: text(path),
      manufacturer: text(manufacturer),
      serialNumber: text(serialNumber),
      vendorId: text(vendorId),
      productId: text(productId),
      pnpId: text(pnpId),
    }
  })
}
