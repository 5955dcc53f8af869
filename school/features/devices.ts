import { fields, text } from '../../app/desktop/shared/read'
import { deviceId, deviceToken } from '../credentials'
import { ALREADY_ONLINE, ALREADY_ONLINE_TEXT } from '../gateway'
import type { ClassCall, Ground } from '../ground'
import { ok, type Reply, refuse } from '../http'

declare module '../ground' {
  interface Features {
    devices: ReturnType<typeof devices>
  }
}

/** The classrooms' PCs: who they are, and that they are well. */
export function devices({ routes, otherOnline, keep }: Ground) {
  const heartbeats: (Record<string, unknown> & { at: number })[] = []

  const forOnlyPc = (answer: (body: ReturnType<typeof fields>) => Reply) => (call: ClassCall) => {
    const body = fields(call.body)
    if (otherOnline(String(call.classId), text(body.deviceUid))) return refuse(409, ALREADY_ONLINE_TEXT, ALREADY_ONLINE)
    return answer(body)
  }

  routes({
    'POST /api/v2/devices/register': forOnlyPc((body) => {
      const uid = text(body.deviceUid)
      if (!uid) return refuse(400, '缺少设备编号')
      return ok({ id: deviceId(uid), deviceUid: uid, deviceToken: deviceToken(uid) })
    }),
    'POST /api/v2/devices/heartbeat': forOnlyPc((body) => {
      if (text(body.deviceId) !== String(deviceId(text(body.deviceUid)))) return refuse(404, 'Device not found', 'DEVICE_NOT_REGISTERED')
      keep(heartbeats, body)
      return ok({ heartbeatPolicy: 'event-driven-v1' })
    }),
  })

  return { heartbeats }
}
