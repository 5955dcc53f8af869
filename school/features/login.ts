import { randomBytes } from 'node:crypto'
import { Byte, Encoder } from '@nuintun/qrcode'
import { fields, text } from '../../app/desktop/shared/read'
import { classSession, teacherSession } from '../credentials'
import type { Ground } from '../ground'
import { ok, refuse } from '../http'
import { SCHOOL, type SchoolClass, HEAD_TEACHER as teacher } from '../sample'

declare module '../ground' {
  interface Features {
    login: ReturnType<typeof login>
  }
}

export type ScanStatus = 'waiting' | 'scanned' | 'success' | 'cancelled' | 'expired' | 'error'

const SCAN_SECONDS = 300

const SCAN_TEXTS: Record<ScanStatus, string> = {
  waiting: '等待扫码',
  scanned: '已扫码，请在手机上确认',
  success: '登录成功',
  cancelled: '已取消登录',
  expired: '二维码已过期，请刷新',
  error: '登录失败，请重试',
}

/** A class logs in by its pass phrase, or by a code that its teacher's phone scans. */
export function login({ now, classes, origin, openRoutes, waitFor, changed }: Ground) {
  const scans = new Map<string, { status: ScanStatus; expiresAt: number; askedAt: number }>()

  openRoutes({
    'POST /api/v2/classes/verify': ({ body }) => {
      const token = text(fields(body).token)
      const found = classes.find(({ passPhrase }) => passPhrase === token)
      if (!found) return refuse(401, '口令不正确，请在班级管理中查看后重新输入')
      return ok({
        classId: found.id,
        className: found.name,
        grade: found.grade,
        ...teacherRecord,
        sessionToken: classSession(found.id),
      })
    },
    'POST /api/v2/auth/wechat/qrcode': () => {
      const state = randomBytes(16).toString('hex')
      scans.set(state, { status: 'waiting', expiresAt: now() + SCAN_SECONDS * 1000, askedAt: now() })
      return ok(undefined, { state, qrCodeUrl: `/api/v2/auth/wechat/qrcode/${state}.gif`, expires_in: SCAN_SECONDS })
    },
    'GET /api/v2/auth/wechat/qrcode/:state.gif': ({ part }) => {
      const [, picture = ''] = new Encoder()
        .encode(new Byte(`${origin()}/desk?scan=${part.state}`))
        .toDataURL(12)
        .split(',')
      return { headers: { 'Content-Type': 'image/gif' }, body: Buffer.from(picture, 'base64') }
    },
    'GET /api/v2/auth/wechat/status': ({ query }) => {
      const state = query.get('state') ?? ''
      const status = statusOf(state)
      const scan = scans.get(state)
      if (scan) scan.askedAt = now()
      const user = status === 'success' ? { ...teacherRecord, name: teacher.name, token: teacherSession(teacher.id) } : undefined
      return ok(undefined, { status, message: SCAN_TEXTS[status], user })
    },
    'GET /api/v2/teacher-class-management/my-classes': ({ token }) => {
      const own = classes.find(({ id }) => token === classSession(id))
      if (!own && token !== teacherSession(teacher.id)) return refuse(401, '登录已过期，请重新登录')
      return ok({ classes: (own ? [own] : classes).map(classEntry) })
    },
  })

  const teacherRecord = {
    teacherId: teacher.id,
    teacherName: teacher.name,
    teacherAvatar: teacher.avatar,
    teacherAvatarVersion: '1',
    schoolId: SCHOOL.id,
    schoolName: SCHOOL.name,
  }

  const classEntry = ({ id, name, grade, passPhrase }: SchoolClass) => ({
    id,
    name,
    className: name,
    grade,
    schoolId: SCHOOL.id,
    schoolName: SCHOOL.name,
    classRole: 'head_teacher',
    isSchoolAdmin: false,
    systemClassCode: passPhrase,
  })

  function statusOf(state: string): ScanStatus {
    const scan = scans.get(state)
    if (!scan || (scan.status === 'waiting' && now() >= scan.expiresAt)) return 'expired'
    return scan.status
  }

  /** The newest code, as long as it waits for a phone. */
  function waitingScan() {
    const state = [...scans.keys()].at(-1)
    return state && ['waiting', 'scanned'].includes(statusOf(state)) ? state : undefined
  }

  function answerScan(status: ScanStatus) {
    const scan = scans.get(waitingScan() ?? '')
    if (!scan) throw new Error('没有等待扫描的二维码')
    scan.status = status
    changed()
  }

  return {
    /** The state of the login code on a classroom's screen; `null` as well when its page has stopped asking about the code. */
    onDesk() {
      const state = waitingScan()
      return state && now() - (scans.get(state)?.askedAt ?? 0) < 6000 ? statusOf(state) : null
    },
    answerScan,
    /** What the teacher's phone does with the code on the screen, as soon as there is one. */
    async scan(status: ScanStatus = 'success') {
      await waitFor(waitingScan, 'a login code on the screen')
      answerScan(status)
    },
  }
}
