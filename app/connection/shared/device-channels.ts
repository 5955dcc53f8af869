export type DeviceInfo = {
  computerName: string
  /** The PC's address in the school's network, whatever its name says; `unknown` without one. */
  macAddress: string
  osInfo: { platform: string; release: string; type: string; arch: string }
  /** To tell PCs apart on screen; it changes with the name and the address. */
  serialNumber: string
}

/** Where the PC is connected to the internet: mostly the town of the school. */
export type IpLocation = {
  ip: string
  country: string
  region: string
  city: string
  /** Null when the service does not say. */
  latitude: unknown
  longitude: unknown
  isp: string
  timezone: string
}

/** Failures say `error`, as the pages that show them expect. */
export type DeviceAnswer<Data> = { success: true; data: Data } | { success: false; error: string }

declare module '../../desktop/shared/channels' {
  interface Requests {
    'get-device-info': () => DeviceAnswer<DeviceInfo>
    'get-ip-location': () => DeviceAnswer<IpLocation>
  }
}
