import { fields, text } from '../../desktop/shared/read'
import type { SoundSignal } from './classroom-evaluation'
import { ascending, quantileOf, spreadOf } from './quantile'

/** As the browser lists it. */
export interface InputDevice {
  kind: string
  deviceId: string
  label: string
  groupId: string
}

/** The microphone that this PC listens with. */
export interface MicrophonePreference {
  /** Empty for whichever the system prefers. */
  deviceId: string
  label: string
  groupId: string
  /** Found by listening, or chosen by a teacher. */
  source: 'auto' | 'manual'
}

export interface InputChoice {
  id: string
  reason: 'saved' | 'missing' | 'system'
  inputs: InputDevice[]
}

export function readMicrophone(stored: unknown): MicrophonePreference | undefined {
  const { deviceId, label, groupId, source } = fields(stored)
  if (typeof deviceId !== 'string') return undefined
  return { deviceId, label: text(label), groupId: text(groupId), source: source === 'auto' ? 'auto' : 'manual' }
}

/** Ids under which the browser lists one of the other microphones once more. */
const isAlias = (id: string) => ['', 'default', 'communications'].includes(id)

export function physicalInputs(devices: readonly InputDevice[]): InputDevice[] {
  const inputs = devices.filter(({ kind, deviceId }) => kind === 'audioinput' && !isAlias(deviceId))
  return inputs.filter(({ deviceId }, index) => inputs.findIndex((input) => input.deviceId === deviceId) === index)
}

/** Finds the saved microphone again, also under the new name that the system may have given it. */
export function chooseInput(devices: readonly InputDevice[], saved: MicrophonePreference | undefined): InputChoice {
  const inputs = physicalInputs(devices)
  if (!saved || isAlias(saved.deviceId)) return { id: '', reason: 'system', inputs }
  const alike = saved.label ? inputs.filter(({ label }) => label === saved.label) : []
  const found =
    inputs.find(({ deviceId }) => deviceId === saved.deviceId) ??
    (alike.length === 1 ? alike[0] : alike.find(({ groupId }) => groupId && groupId === saved.groupId))
  return found ? { id: found.deviceId, reason: 'saved', inputs } : { id: '', reason: 'missing', inputs }
}

/** What a moment of listening says: a live input alone proves nothing, since a quiet room and a humming one are no class. */
export function judgeInput(frames: readonly SoundSignal[]): { usable: boolean; level: number } {
  const good = frames.filter(({ valid, dc, clipped, dbfs }) => valid && Math.abs(dc) < 0.08 && clipped < 0.01 && dbfs <= 0)
  if (good.length < 8 || good.length < frames.length * 0.8) return { usable: false, level: -100 }
  const levels = ascending(good.map(({ dbfs }) => dbfs))
  const level = quantileOf(levels, 0.7)
  return { usable: level > -65 && spreadOf(levels) >= 1.5, level }
}
