import type { Agent } from 'node:https'
import type { AuthData } from '../shared/auth'
import type { DeviceAnswer, IpLocation } from '../shared/device-channels'
import type { GatewayFrame, GatewaySendResult } from '../shared/gateway'
import type { AuthScope, AuthSession } from './auth-session'
import type { CurrentLogin } from './current-login'
import type { FrameDispatcher } from './frame-dispatcher'
import type { Gateway } from './gateway'
import type { Heartbeat } from './heartbeat'
import type { Http } from './http'
import type { OpenStream } from './http-stream'
import type { Machine } from './machine'
import type { SchoolAddresses } from './school-addresses'
import type { AskSchool, createRegister, createSchoolStream } from './school-request'
import type { SchoolServer } from './server-config'
import type { DesktopClientSystemInfo } from './system-info'

/** What the features use of the school's connection. */
export interface Connection {
  /** How features ask the school for the class that is logged in. */
  request: AskSchool
  /** The same for an answer that comes piece by piece. */
  requestStream: ReturnType<typeof createSchoolStream>
  /** How features have the school keep what a teacher registers for a pupil: `register('/student-points', record)`. */
  register: ReturnType<typeof createRegister>
  /** For requests that are not made as the class: files, and the login itself. */
  http: Http
  /** For what `http` cannot carry, such as a file too large for the memory. */
  openStream: OpenStream
  /** The present address of a file, for pages that fetch it themselves: the given one may name a server that has gone. */
  currentAddress(url: string): string
  /** For secure connections that `http` does not make. */
  secureAgent: Agent
  server: SchoolServer
  authSession: AuthSession
  /** The saved login with its credentials in plain, or null. */
  readAuthData(): AuthData | null
  persistAuthPatch(patch: Partial<AuthData>, scope?: AuthScope): Promise<AuthData | null>
  /** How the PC describes itself, with the names that the school knows it by; before a login too. */
  describeDevice(): DesktopClientSystemInfo & { deviceId: string; deviceUid: string }
  /**
   * The time of day by the school's clock, whatever this PC's is set to; until the school has told its time, the PC's own. For
   * what people at the school have dated, such as a teacher's command; what the class sees goes by the PC's clock.
   */
  schoolTime(): number
  /** Whether the school has told its time. Ask before anything that cannot be undone, because this PC's clock may be wrong. */
  isSchoolTimeKnown(): boolean
  /** The class that is logged in now, or null. */
  classId(): string | number | null
  /** Names the file or setting in which a feature keeps something of a class. */
  storageKey: SchoolAddresses['storageKey']
  /** The address of a class's school. The code by which answer devices know the class is made from it. */
  addressOf: SchoolAddresses['addressOf']
  /** All addresses that the school has or had, for files of earlier versions: each is named by one of them. */
  schoolAddresses: SchoolAddresses['schoolAddresses']
  sendRealtimeGatewayPayload(payload: GatewayFrame): GatewaySendResult
  /** Connects at once if the client only waits to try again. Call it whenever somebody shows that they need the school. */
  connectSooner(): void
  /** Where the PC is connected to the internet. */
  getIpLocationInfo(): Promise<DeviceAnswer<IpLocation>>
  /** Tells the school that the PC is there. Force it when the school must know at once what has changed here. */
  sendDesktopDeviceHeartbeat: Heartbeat['sendDesktopDeviceHeartbeat']
  /** Adds what a feature tells the school with each heartbeat, under this name. */
  reportWithHeartbeat: Heartbeat['reportWithHeartbeat']
  /** Ends the class's login without asking anybody. The login page comes, and says why. */
  endLogin(why: { message: string; detail: string }): void
  // What features join instead of being called.
  onLogin: CurrentLogin['on']
  /**
   * Adds what a feature does when the PC is a copy and gets new names: its class is not that of the disk, or somebody has said so.
   * Runs before `entered`.
   */
  renewOnCopy: Machine['renewOnCopy']
  onGateway: Gateway['on']
  onFrame: FrameDispatcher['handle']
}
