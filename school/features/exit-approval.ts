import { chinaDateTime } from '../../app/desktop/shared/china-time'
import { fields, text } from '../../app/desktop/shared/read'
import type { Ground } from '../ground'
import { ok, refuse } from '../http'

declare module '../ground' {
  interface Features {
    exitApproval: ReturnType<typeof exitApproval>
  }
}

interface ExitRequest {
  id: string
  classId: number
  status: 'pending' | 'approved' | 'rejected' | 'expired'
  kind: string
  note: string
  expiresAt: number
}

/** The code that a teacher tells a class, which may leave at once with it. */
const EXIT_CODE = '246810'

/** A class asks its teacher before it quits or logs out. */
export function exitApproval({ now, routes, changed, waitFor }: Ground) {
  const requests = new Map<string, ExitRequest>()
  const settings = { requireForQuit: false, requireForLogout: false }

  const waiting = () => [...requests.values()].filter(({ status, expiresAt }) => status === 'pending' && now() < expiresAt)

  const record = ({ id, status, note, expiresAt }: ExitRequest) => ({
    request_id: id,
    status,
    decision_note: note,
    expires_at: `${chinaDateTime(expiresAt).replaceAll('/', '-').replace(' ', 'T')}+08:00`,
  })

  function answer(id: string, decision: 'approved' | 'rejected', note = '') {
    const request = requests.get(id)
    if (request?.status !== 'pending') return false
    Object.assign(request, { status: decision, note })
    changed()
    return true
  }

  routes({
    'GET /api/v2/devices/exit-approval-settings/:classId': () => ok(settings),
    'POST /api/v2/devices/exit-requests': ({ classId, body }) => {
      const id = String(requests.size + 1)
      const kind = text(fields(body).request_type)
      const request: ExitRequest = { id, classId, status: 'pending', kind, note: '', expiresAt: now() + 600_000 }
      requests.set(id, request)
      return ok({ ...record(request), exit_code: EXIT_CODE })
    },
    'GET /api/v2/devices/exit-requests/:id': ({ part }) => {
      const request = requests.get(part.id ?? '')
      if (!request) return refuse(404, '没有这个申请')
      if (request.status === 'pending' && now() >= request.expiresAt) request.status = 'expired'
      return ok(record(request))
    },
    'POST /api/v2/devices/exit-requests/:id/decision': ({ part, body }) => {
      const { decision, note } = fields(body)
      if (decision !== 'approved' && decision !== 'rejected') return refuse(400, '请选择同意或拒绝')
      return answer(part.id ?? '', decision, text(note)) ? ok() : refuse(404, '没有等待处理的申请')
    },
  })

  return {
    onDesk: (classId: number) => ({
      settings,
      waiting: waiting()
        .filter((request) => request.classId === classId)
        .map(({ id, kind }) => ({ id, kind, code: EXIT_CODE })),
    }),
    /** Whether classes must ask before they quit or log out. */
    require(wanted: Partial<typeof settings>): void {
      Object.assign(settings, wanted)
      changed()
    },
    answer,
    /** Answers a class that asks to quit or log out, as soon as one does. */
    async decide(decision: 'approved' | 'rejected', note?: string) {
      const request = await waitFor(() => waiting()[0], 'a class that asks to leave')
      answer(request.id, decision, note)
    },
  }
}
