import { fields, text } from '../app/desktop/shared/read'
import { deviceId, deviceToken } from './credentials'
import { ALREADY_ONLINE, ALREADY_ONLINE_TEXT } from './gateway'
import { type Call, ok, type Reply, type Routes, refuse } from './http'

interface DeviceNeeds {
  now(): number
  /** Whether the credential may act for the class. */
  mayUse(token: string, classId: string): boolean
  otherOnline(classId: string, deviceUid: string): boolean
}

interface ExitRequest {
  id: string
  status: 'pending' | 'approved' | 'rejected' | 'expired'
  kind: string
  note: string
  expiresAt: number
}

/** Lets a class leave at once when its teacher says it aloud. */
export const EXIT_CODE = '246810'

/** Classroom PCs: registration, heartbeat, leave to quit or log out, updates. */
export function createDevices({ now, mayUse, otherOnline }: DeviceNeeds) {
  const exitRequests = new Map<string, ExitRequest>()
  const exitApproval = { requireForQuit: false, requireForLogout: false, emailNotify: false }

  const forClass = (answer: (body: ReturnType<typeof fields>) => Reply) => (call: Call) => {
    const body = fields(call.body)
    const classId = text(body.classId)
    if (!mayUse(call.token, classId)) return refuse(401, '登录凭证无效，请重新登录')
    if (otherOnline(classId, text(body.deviceUid))) return refuse(409, ALREADY_ONLINE_TEXT, ALREADY_ONLINE)
    return answer(body)
  }

  const exitRecord = ({ id, status, note, expiresAt }: ExitRequest) => ({
    request_id: id,
    status,
    decision_note: note,
    expires_at: new Date(expiresAt).toISOString(),
  })

  const routes: Routes = {
    'POST /api/v2/devices/register': forClass((body) => {
      const uid = text(body.deviceUid)
      if (!uid) return refuse(400, '缺少设备编号')
      return ok({ id: deviceId(uid), deviceUid: uid, deviceToken: deviceToken(uid) })
    }),
    'POST /api/v2/devices/heartbeat': forClass((body) =>
      text(body.deviceId) === String(deviceId(text(body.deviceUid)))
        ? ok({ heartbeatPolicy: 'event-driven-v1' })
        : refuse(404, 'Device not found', 'DEVICE_NOT_REGISTERED'),
    ),
    'GET /api/v2/devices/exit-approval-settings/:classId': () => ok(exitApproval),
    'POST /api/v2/devices/exit-requests': ({ body }) => {
      const id = String(exitRequests.size + 1)
      const request: ExitRequest = { id, status: 'pending', kind: text(fields(body).request_type), note: '', expiresAt: now() + 600_000 }
      exitRequests.set(id, request)
      return ok({ ...exitRecord(request), exit_code: EXIT_CODE })
    },
    'GET /api/v2/devices/exit-requests/:id': ({ part }) => {
      const request = exitRequests.get(part.id ?? '')
      if (!request) return refuse(404, '没有这个申请')
      if (request.status === 'pending' && now() >= request.expiresAt) request.status = 'expired'
      return ok(exitRecord(request))
    },
    'POST /api/v2/devices/exit-requests/:id/decision': ({ part, body }) => {
      const { decision, note } = fields(body)
      if (decision !== 'approved' && decision !== 'rejected') return refuse(400, '请选择同意或拒绝')
      return decideExit(part.id ?? '', decision, text(note)) ? ok() : refuse(404, '没有等待处理的申请')
    },
    'POST /api/v2/download/desktop/check-update': () => ok({ updateAvailable: false }),
  }

  function decideExit(id: string, decision: 'approved' | 'rejected', note = '') {
    const request = exitRequests.get(id)
    if (request?.status !== 'pending') return false
    Object.assign(request, { status: decision, note })
    return true
  }

  return {
    routes,
    exitApproval,
    decideExit,
    waitingExits: () => [...exitRequests.values()].filter(({ status, expiresAt }) => status === 'pending' && now() < expiresAt),
  }
}
