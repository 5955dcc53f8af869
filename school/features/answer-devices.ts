import { randomInt } from 'node:crypto'
import { type AnswerDevice, createAnswerDevice } from '../answer-device'
import type { Ground } from '../ground'

declare module '../ground' {
  interface Features {
    answerDevices: ReturnType<typeof answerDevices>
  }
}

const REPORT_EVERY_MS = 3000

/** The devices on which pupils answer. They find the classroom's PC by themselves, as soon as its receiver is on. */
export function answerDevices({ environment, changed }: Ground) {
  // Each classroom has a port of its own, below those that the system hands out to programs.
  const discoveryPort = randomInt(12_000, 32_000)
  let devices: AnswerDevice[] = []
  let last = ''

  environment(() => ({ WIRELESS_QUIZ_PORT: '0', WIRELESS_QUIZ_DISCOVERY_PORT: String(discoveryPort) }))

  /** Each device reports to its classroom once. */
  async function report(): Promise<void> {
    const before = JSON.stringify(onDesk())
    await Promise.all(devices.map((device) => device.report()))
    if (JSON.stringify(onDesk()) !== before) changed()
  }
  // Each round waits for the one before, however slow the PC is.
  const goOn = () => void setTimeout(() => void report().finally(goOn), REPORT_EVERY_MS).unref()
  goOn()

  const onDesk = () => ({
    last,
    devices: devices.map((device) => ({ id: device.id, name: device.name(), isBound: device.isBound(), session: device.session() })),
  })

  return {
    onDesk,
    report,
    all: (): readonly AnswerDevice[] => devices,
    /** Puts `count` devices on the pupils' desks, switched on. */
    async switchOn(count: number): Promise<void> {
      for (const device of devices) device.switchOff()
      const known = devices
      devices = Array.from({ length: count }, (_, index) => {
        const id = `TVR-DEVICE-${String(index + 1).padStart(3, '0')}`
        return known[index] ?? createAnswerDevice({ id, discoveryPort: () => discoveryPort })
      })
      // They look for the classroom for a second or so, and are on meanwhile.
      changed()
      await report()
    },
    /** Somebody presses a key on one of them. */
    async press(id: string, key: string): Promise<void> {
      const device = devices.find((one) => one.id === id)
      const reply = await device?.press(key)
      last = `${device?.name() || id} 按 ${key}：${reply?.success ? '已收到' : reply?.message}`
      changed()
    },
    /** The whole class answers, each as it thinks. */
    async answerAll(): Promise<void> {
      const replies = await Promise.all(devices.filter((device) => device.session()).map((device) => device.press(String(randomInt(1, 5)))))
      last = `${replies.filter(({ success }) => success).length} 台设备已作答`
      changed()
    },
  }
}
