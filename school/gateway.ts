import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { type RawData, type WebSocket, WebSocketServer } from 'ws'
import { fields, text } from '../app/desktop/shared/read'
import { deviceId, deviceToken } from './credentials'
import type { Host } from './hosts'

export type Frame = { type: string; [field: string]: unknown }

/** A classroom's PC whose identity was accepted. */
export interface OnlineDevice {
  classId: string
  deviceUid: string
  deviceId: number
  clientVersion: string
  since: number
}

interface GatewayNeeds {
  now(): number
  classExists(classId: string): boolean
  /**
   * Takes every frame that came in, with the number of its connection, and the device that sent it when it is known.
   * Returns what to say to it, if anything.
   */
  heard(frame: Frame, connection: number, device: OnlineDevice | undefined): Frame | undefined
  accepted(device: OnlineDevice, host: Host): void
  changed(): void
}

export const ALREADY_ONLINE = 'DESKTOP_CLASS_ALREADY_ONLINE'
export const ALREADY_ONLINE_TEXT = '该班级桌面客户端已在另一台电脑登录，请先退出另一台电脑后再登录。'

/** The live connections to classrooms. */
export function createGateway({ now, classExists, heard, accepted, changed }: GatewayNeeds) {
  const sockets = new WebSocketServer({ noServer: true })
  const devices = new Map<WebSocket, OnlineDevice>()
  const hosts = new WeakMap<WebSocket, Host>()
  let connections = 0
  let silent = false
  let refusal: { code: string; message: string } | null = null

  function welcome(socket: WebSocket, host: Host) {
    const connection = ++connections
    hosts.set(socket, host)
    socket.on('message', (data) => hear(socket, connection, data, host))
    socket.on('error', (error) => console.warn('[school] gateway:', error.message))
    socket.on('close', () => {
      if (devices.delete(socket)) changed()
    })
  }

  function hear(socket: WebSocket, connection: number, data: RawData, host: Host) {
    const frame = readFrame(data)
    if (!frame) return
    if (!host.serves()) return socket.close(1013, 'standby')
    const device = devices.get(socket)
    const answer = heard(frame, connection, device)
    if (silent) return
    if (frame.type === 'identity') {
      identify(socket, frame, host)
      return
    }
    if (answer) say(socket, answer)
    else if (device && frame.type === 'ping') say(socket, { type: 'pong' })
  }

  function identify(socket: WebSocket, frame: Frame, host: Host) {
    const classId = text(frame.classId)
    const uid = text(frame.deviceUid)
    const refused = refusal ?? findFault(classId, uid, text(frame.token))
    if (refused) {
      say(socket, { type: 'error', ...refused })
      socket.close(1008, refused.code)
      return
    }
    for (const [other, { deviceUid }] of devices) {
      if (deviceUid === uid && other !== socket) other.terminate()
    }
    const device = { classId, deviceUid: uid, deviceId: deviceId(uid), clientVersion: text(frame.clientVersion), since: now() }
    devices.set(socket, device)
    say(socket, { type: 'identity:accepted', classId, deviceId: device.deviceId })
    accepted(device, host)
    changed()
  }

  function findFault(classId: string, uid: string, token: string) {
    if (!token) return { code: 'DEVICE_TOKEN_REQUIRED', message: '缺少设备凭证' }
    if (token !== deviceToken(uid)) return { code: 'DEVICE_TOKEN_INVALID', message: '设备凭证无效' }
    if (!classExists(classId)) return { code: 'DEVICE_NOT_REGISTERED', message: '设备尚未登记' }
    return otherOnline(classId, uid) ? { code: ALREADY_ONLINE, message: ALREADY_ONLINE_TEXT } : null
  }

  const otherOnline = (classId: string, uid: string) =>
    [...devices.values()].some((device) => device.classId === classId && device.deviceUid !== uid)

  function say(socket: WebSocket, frame: Frame) {
    if (socket.readyState === socket.OPEN) socket.send(JSON.stringify(frame))
  }

  return {
    otherOnline,
    online: () => [...devices.values()],
    /** Connections that are open now, those of unknown PCs included. */
    open: () => sockets.clients.size,
    upgrade(request: IncomingMessage, socket: Duplex, head: Buffer, host: Host) {
      sockets.handleUpgrade(request, socket, head, (client) => welcome(client, host))
    },
    /** Returns how many PCs of the class it went to. */
    send(classId: string | number, frame: Frame) {
      if (silent) return 0
      const reached = [...devices].filter(([, device]) => device.classId === String(classId))
      for (const [socket] of reached) say(socket, frame)
      return reached.length
    },
    /** Ends connections without a goodbye, as if a cable were cut, unless a close code is given. */
    drop(code?: number, host?: Host) {
      for (const socket of sockets.clients) {
        if (host && hosts.get(socket) !== host) continue
        if (code) socket.close(code)
        else socket.terminate()
      }
    },
    setSilent(value: boolean) {
      silent = value
    },
    refuse(code: string | null, message = '网关拒绝了设备') {
      refusal = code ? { code, message } : null
    },
  }
}

function readFrame(data: RawData): Frame | undefined {
  try {
    const frame = fields(JSON.parse(data.toString()))
    return typeof frame.type === 'string' ? { ...frame, type: frame.type } : undefined
  } catch {
    return undefined
  }
}
