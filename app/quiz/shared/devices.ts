import type { BindingType, ResponseMode } from './quiz'

// Answer devices as pages see them. A device may stand in two lists: `devices` of the snapshot are the class's, with who
// uses them; `hardware` is what this PC is connected with, or has found, whichever class is there.

/** A device as it takes part in the class. */
export interface QuizDeviceView {
  id: string
  /** Its number or name; empty until it has one. */
  name: string
  person: string
  studentId: string
  enabled: boolean
  paused: boolean
  /** 1: an older device that was paired with a code. */
  protocol: 1 | 2
  bindingType: BindingType
  groupName: string
  responseMode: ResponseMode
  /** How many answers a group gives with it. */
  groupSize: number
  firmware: string
  transport: Transport
  address: string
  webPort: number
  kind: string
  online: boolean
  lastSeen: number
  /** The key that was pressed last. */
  lastKey: string
  lastKeyAt: number
  createdAt: number
}

export type Transport = 'wifi' | 'usb' | ''

/** A device that is connected to this PC, or has announced itself. */
export interface AnswerDeviceView {
  id: string
  name: string
  kind: string
  firmware: string
  capabilities: string[]
  enabled: boolean
  bound: boolean
  paused: boolean
  transport: Transport
  address: string
  webPort: number
  flashMB: 4 | 8 | 16 | null
  lastSeen: number
  createdAt: number
  protocol: 2
  seenAt: number
  /** Heard of within half a minute, bound or not. */
  present: boolean
  usbPath: string
  /** The PC that the device takes for its own. */
  ownerServerId: string
  /** The one class that it serves; empty for any. */
  targetClassKey: string
  targetClassName: string
  online: boolean
  /** Found, but not connected yet. */
  pending?: true
  /** Two devices say that they are this one. Only pages are told. */
  isDisputed?: true
}

/** A cable with a receiver at its end, or where one was. */
export interface UsbReceiverStatus {
  path: string
  /** Empty until the board has spoken. */
  id: string
  connected: boolean
  bound: boolean
  error: string
}

/** A serial port of this PC. What the system doesn't know is empty. */
export interface UsbPortDescriptor {
  path: string
  manufacturer: string
  serialNumber: string
  vendorId: string
  productId: string
  pnpId: string
}

/** What a board sees of the wireless network. */
export interface UsbNetworkDiagnostics {
  success: true
  wifiStatus: number
  disconnectReason: number
  networkCount: number
  configuredSsidVisible: boolean
  configuredChannel: number
  configuredRssi: number
  ip: string
}

/** The settings that are written into a board over its cable. */
export interface DeviceConfiguration {
  ssid: string
  /** Empty for an open network. */
  password: string
  mode: 'ir' | 'buttons' | 'mixed'
  irPin: number
  /** With or without `TVR-`; empty for any class. */
  targetClassKey: string
  targetClassName: string
}

/** A teacher's phone that may steer. */
export type TeacherController = { id: string; deviceId: string; expiresAt: number }

/** What the phone reads from the QR code. */
export interface TeacherRemoteConnection {
  protocol: 'TVR_TEACHER_2'
  host: string
  port: number
  httpPort: number
  deviceId: string
  controllerId: string
  controllerToken: string
  expiresAt: number
}
