import { inChineseOrder } from '../../desktop/shared/chinese-order'
import type { QuizSnapshot } from './channels'
import type { AnswerDeviceView, DeviceConfiguration, QuizDeviceView, UsbNetworkDiagnostics, UsbReceiverStatus } from './devices'

// How teachers see all answer devices in one list: those of the class, those that this PC knows, and those it has found.

export type DeviceStatus = 'online' | 'discovered' | 'paused' | 'offline'

export const STATUS_WORDS: Readonly<Record<DeviceStatus, string>> = {
  online: '已连接',
  discovered: '已发现，未连接',
  paused: '已断开',
  offline: '离线',
}

export interface ManagedDevice {
  id: string
  name: string
  kind: string
  firmware: string
  address: string
  transport: string
  bound: boolean
  paused: boolean
  status: DeviceStatus
  /** Whether the device answers another PC: only a cable can bring it here. */
  isForeign: boolean
  /** Whether the device waits to be connected. */
  isOffered: boolean
  /** Whether two devices claim this id. */
  isDisputed: boolean
  /** The device's user in this class. */
  assignment: QuizDeviceView | undefined
}

export function managedDevices({ devices, hardware, serverId }: Pick<QuizSnapshot, 'devices' | 'hardware' | 'serverId'>): ManagedDevice[] {
  const known = new Map<string, Partial<AnswerDeviceView> & { id: string }>()
  for (const device of [...hardware.devices, ...hardware.discovered]) {
    const before = known.get(device.id)
    known.set(device.id, { ...before, ...device, name: device.name || before?.name || '' })
  }
  const assignments = new Map(devices.map((device) => [device.id, device]))
  // Older devices are known to their class alone.
  for (const device of devices)
    if (!known.has(device.id)) known.set(device.id, { ...device, protocol: 2, bound: true, present: device.online })

  const offered = new Set(hardware.discovered.map(({ id }) => id))
  const rows = [...known.values()].map((device): ManagedDevice => {
    const { id, name = '', kind = '', firmware = '', address = '', transport = '', bound = false, paused = false, ownerServerId } = device
    return {
      ...{ id, name, kind, firmware, address, transport, bound, paused },
      status: statusOf(device),
      isForeign: !bound && !!ownerServerId && ownerServerId !== serverId,
      isOffered: offered.has(id),
      isDisputed: device.isDisputed ?? false,
      assignment: assignments.get(id),
    }
  })
  // Devices without a name come last, and of these the ones that answer another PC.
  return rows.sort(
    (one, other) =>
      Number(!one.name) - Number(!other.name) || inChineseOrder(one.name, other.name) || Number(one.isForeign) - Number(other.isForeign),
  )
}

function statusOf({ paused, bound, online, present }: Partial<AnswerDeviceView>): DeviceStatus {
  if (paused) return 'paused'
  if (bound) return online ? 'online' : 'offline'
  return present ? 'discovered' : 'offline'
}

export function findDevices(devices: readonly ManagedDevice[], { text, status }: { text: string; status: DeviceStatus | '' }) {
  const wanted = text.trim().toLowerCase()
  return devices.filter(({ name, kind, id, address, assignment, ...device }) => {
    const words = [name, kind, id, address, assignment?.person].join(' ').toLowerCase()
    return (!status || status === device.status) && words.includes(wanted)
  })
}

/** What a device is, in one line: `ESP32 · …01ab23cd · 局域网 · 192.168.1.20 · v2.1`. */
export const describeDevice = ({ kind, id, transport, address, firmware }: ManagedDevice): string =>
  [kind, `…${id.slice(-8)}`, transport === 'usb' ? 'USB' : '局域网', address, firmware && `v${firmware}`].filter(Boolean).join(' · ')

export const describePort = ({ path, manufacturer }: { path: string; manufacturer?: string }) =>
  [path, manufacturer].filter(Boolean).join(' · ')

export const describeUsb = ({ path, connected, bound }: UsbReceiverStatus): string =>
  `${path} · ${connected ? (bound ? '已绑定' : '待绑定') : '等待设备响应'}`

const WIFI_STATES = ['正在连接', '未找到已配置热点', '扫描完成', '已连接', '连接失败', '连接已断开', '未连接']

/** What a board has found out about its network, for whoever set it up. */
export function diagnosis(found: UsbNetworkDiagnostics): string {
  const { networkCount, configuredSsidVisible, configuredRssi, configuredChannel, wifiStatus, disconnectReason, ip } = found
  const own = configuredSsidVisible ? `可见（信号 ${configuredRssi}dBm，信道 ${configuredChannel}）` : '不可见'
  const state = WIFI_STATES[wifiStatus] ?? wifiStatus
  return `扫描到 ${networkCount} 个热点；已配置热点${own}；当前${state}，断开原因 ${disconnectReason}${ip ? `，IP ${ip}` : ''}`
}

const INFRARED_PINS: Readonly<Record<string, number>> = {
  ESP32: 27,
  ESP8266: 13,
  'ESP32-S3': 15,
  'ESP32-S2': 15,
  'ESP32-C3': 5,
  'ESP32-C6': 10,
}
export const infraredPin = (kind: string) => INFRARED_PINS[kind] ?? 15

/** Why a board would not take these; empty when it would. Lengths count in the bytes that go through the air. */
export function faultOfConfiguration({ ssid, password }: DeviceConfiguration, bytesOf: (text: string) => number): string {
  if (bytesOf(ssid) > 32) return 'Wi-Fi名称不能超过32字节'
  const length = bytesOf(password)
  const isFit = length === 0 || (length >= 8 && length <= 63) || (length === 64 && /^[\da-f]{64}$/i.test(password))
  return isFit ? '' : 'Wi-Fi密码为空、8至63字节或64位十六进制PSK'
}

/** The classroom's code as people pass it on. */
export const classroomCode = (key = '') => (key ? `TVR-${key}` : '')
export const classKeyOf = (code: string) => code.trim().replace(/^TVR-/i, '').toLowerCase()
