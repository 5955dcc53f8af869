import { firstText } from '../shared/read'
import { shortStableHash } from './stable-hash'

/** Milliseconds that a PC waits within `windowMs`, always about the same: the PCs of a school must not ask all at once. */
export function spreadDelay(auth: unknown, windowMs: number, jitterMs: number): number {
  const key = firstText(auth, 'deviceUid', 'device_uid', 'deviceId', 'device_id', 'classId')
  return (Number.parseInt(shortStableHash(key).slice(0, 8), 16) % windowMs) + Math.floor(Math.random() * jitterMs)
}
