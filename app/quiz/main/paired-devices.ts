import { randomInt } from 'node:crypto'
import type { Clock } from '../../desktop/main/clock'
import { assign } from '../../desktop/shared/assign'
import { type Fields, text } from '../../desktop/shared/read'
import type { ClassQuiz } from './class-quiz'
import { clean, createToken, type DeviceRegistry, digest, isDeviceId } from './device-registry'
import { refuseWith } from './quiz-refusal'

const VALID_MS = 10 * 60_000
const MOST_DEVICES = 200

export interface PairedDevicesNeeds {
  clock: Pick<Clock, 'now' | 'steadyNow'>
  serverId: () => string
  registry: Pick<DeviceRegistry, 'authenticate'>
  ofClass: () => Promise<ClassQuiz>
  changed: () => void
}

/** Devices of the first kind: they belong to one class, and are let in by a code that the teacher reads out. */
export function createPairedDevices({ clock, serverId, registry, ofClass, changed }: PairedDevicesNeeds) {
  /** `end` is by the steady clock. */
  let pairing: { code: string; expiresAt: number; end: number } | null = null

  /** Finds out which device speaks. Devices of the second protocol may speak this way too. */
  async function authenticate(said: Fields) {
    const quiz = await ofClass()
    const device = quiz.device(clean(said.deviceId))
    const isHardware = device?.protocol === 2
    if (isHardware) quiz.refuseOthers(registry.authenticate(said, { transport: '' }))
    const token = text(said.token)
    const isKnown = isHardware || (!!token && digest(token) === device?.tokenHash)
    if (!device || device.enabled === false || !isKnown) return refuseWith(401, '设备未配对或已停用')
    const wasOnline = quiz.isOnline(device)
    device.lastSeen = clock.steadyNow()
    if (!wasOnline) changed()
    return { quiz, device }
  }

  return {
    /** A new code, in place of any earlier one. */
    open() {
      const [code, expiresAt] = [String(randomInt(100_000, 1_000_000)), clock.now() + VALID_MS]
      pairing = { code, expiresAt, end: clock.steadyNow() + VALID_MS }
      return { code, expiresAt }
    },
    close(): void {
      pairing = null
    },

    async pair(said: Fields) {
      const quiz = await ofClass()
      if (!pairing || pairing.end <= clock.steadyNow() || text(said.code) !== pairing.code) refuseWith(403, '配对码无效或已过期')
      const id = clean(said.deviceId)
      if (!isDeviceId(id)) refuseWith(400, '设备标识无效')
      const known = quiz.device(id)
      if (!known && quiz.devices().length >= MOST_DEVICES) refuseWith(409, '每班最多接入200台设备')
      const token = createToken()
      const kind = clean(said.kind, 24) || 'ESP'
      const nobody = { id, name: '', person: '', studentId: '', createdAt: clock.now(), protocol: 1 as const }
      quiz.addDevice({ ...nobody, ...known, kind, tokenHash: digest(token), enabled: true, lastSeen: clock.steadyNow() })
      changed()
      await quiz.save()
      const { key, className } = quiz.scope
      return { token, deviceId: id, serverId: serverId(), classKey: key, className, session: quiz.session() }
    },
    async heartbeat(said: Fields) {
      const { quiz, device } = await authenticate(said)
      const key = clean(said.key, 8)
      if (key) {
        assign(device, { lastKey: key, lastKeyAt: clock.steadyNow() })
        changed()
      }
      return { serverId: serverId(), classKey: quiz.scope.key, name: device.name, session: quiz.session() }
    },
    async answer(said: Fields) {
      const { quiz, device } = await authenticate(said)
      return quiz.answer(device.id, said)
    },
  }
}
