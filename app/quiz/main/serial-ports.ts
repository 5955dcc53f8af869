import { join } from 'node:path'
import type * as Serialport from 'serialport'
import type { UsbPortDescriptor } from '../shared/devices'

/** An open port. */
export interface SerialLine {
  write(text: string): void
  close(): Promise<void>
}

export interface LineEvents {
  data: (text: string) => void
  failed: (error: Error) => void
  closed: () => void
}

/** The serial ports of this PC. */
export interface SerialPorts {
  list(): Promise<UsbPortDescriptor[]>
  /** Opens a port without restarting the board at its other end. */
  open(path: string, events: LineEvents): Promise<SerialLine>
}

const BAUD_RATE = 115_200

/** `load` is called when the first port is wanted: most classrooms have none. */
export function createSerialPorts(load: () => typeof Serialport): SerialPorts {
  return {
    async list() {
      const ports = await load().SerialPort.list()
      return ports.map(({ path, manufacturer, serialNumber, vendorId, productId, pnpId }) => ({
        path,
        manufacturer: manufacturer ?? '',
        serialNumber: serialNumber ?? '',
        vendorId: vendorId ?? '',
        productId: productId ?? '',
        pnpId: pnpId ?? '',
      }))
    },
    async open(path, { data, failed, closed }) {
      const port = new (load().SerialPort)({ path, baudRate: BAUD_RATE, autoOpen: false })
      await new Promise<void>((resolve, reject) => port.open((error) => (error ? reject(error) : resolve())))
      port.setEncoding('utf8')
      port.on('data', data)
      port.on('error', failed)
      port.on('close', closed)
      // Control lines that are raised would restart the board or have it wait for a new program. Not every port has them.
      port.set({ dtr: false, rts: false }, (error) => error && console.warn('[quiz]', path, 'has no control lines:', error.message))
      return {
        write(text) {
          if (port.isOpen) port.write(text, (error) => error && failed(error))
        },
        close: () => new Promise((resolve) => (port.isOpen ? port.close(() => resolve()) : resolve())),
      }
    },
  }
}

/** The library with what it needs of the system, as it lies in the installed program. */
export const installedSerialport = (appFolder: string) => (): typeof Serialport => require(join(appFolder, 'serialport', 'serialport.js'))
