import { type Fields, fields, firstText, text } from '../../app/desktop/shared/read'
import type { ClassId, Ground } from '../ground'
import { HEAD_TEACHER } from '../sample'

declare module '../ground' {
  interface Features {
    voiceCall: ReturnType<typeof voiceCall>
  }
}

interface VoiceCall {
  callId: string
  /** Who has called. */
  by: 'class' | 'teacher'
  teacher: string
  /** Who asks for the teacher, or is to come to the phone. */
  student: string
  state: 'ringing' | 'connected'
  /** What the classroom's phone has sent to set up the connection for the voices. */
  signals: Fields[]
}

const TEACHERS = [HEAD_TEACHER, { id: 1002, name: '周明远' }, { id: 1003, name: '何雨晴' }]

/** Calls between a classroom and its teachers. The school rings and knows who talks; the voices travel directly. */
export function voiceCall({ next, findClass, byClass, pupils, hear, push, changed }: Ground) {
  const lines = byClass(() => ({ call: undefined as VoiceCall | undefined }))

  const say = (classId: ClassId | undefined, frame: object) => void push({ type: 'voice.call', ...frame }, classId)
  const teacherNamed = (name: string) => TEACHERS.find((teacher) => teacher.name === name) ?? HEAD_TEACHER

  function ringUp(classId: ClassId | undefined, call: Omit<VoiceCall, 'callId' | 'state' | 'signals'>) {
    const line = lines(classId)
    if (line.call) throw new Error('教室正在通话')
    const callId = `call-${next()}`
    line.call = { ...call, callId, state: 'ringing', signals: [] }
    const teacher = { role: 'teacher', id: teacherNamed(call.teacher).id }
    const ownClass = { role: 'class', id: findClass(classId).id }
    const [caller, callee] = call.by === 'class' ? [ownClass, teacher] : [teacher, ownClass]
    const student = call.student ? { student: { name: call.student } } : {}
    say(classId, { action: 'invite', callId, caller, callee, teacherId: teacher.id, state: 'ringing', ...student })
    return callId
  }

  function connect(classId?: ClassId) {
    const { call } = lines(classId)
    if (!call) throw new Error('通话已经结束')
    call.state = 'connected'
    say(classId, { action: 'accept', callId: call.callId, state: 'connected' })
  }

  function end(classId: ClassId | undefined, reason?: string) {
    const line = lines(classId)
    const callId = line.call?.callId
    line.call = undefined
    if (reason && callId) say(classId, { action: 'ended', callId, reason })
    changed()
  }

  hear({
    'voice.call': (frame, { classId }) => {
      const answer = (said: object) => ({ type: 'voice.call', classId, ...said })
      const { call } = lines(classId)
      if (frame.action === 'teachers') return answer({ action: 'teachers', teachers: TEACHERS.map(({ id, name }) => ({ id, name })) })
      if (frame.action === 'students') {
        const students = pupils.of(classId).map(({ id, name, number }) => ({ id, name, number }))
        return answer({ action: 'students', requestId: frame.requestId, students })
      }
      if (frame.action === 'invite') {
        const teacher = TEACHERS.find(({ id }) => String(id) === firstText(frame, 'teacherId'))
        const student = pupils.of(classId).find(({ id }) => String(id) === firstText(frame, 'studentId'))
        if (!teacher) return answer({ action: 'error', code: 'CLASS_ACCESS_DENIED' })
        if (call) return answer({ action: 'error', code: 'BUSY' })
        ringUp(classId, { by: 'class', teacher: teacher.name, student: student?.name ?? '' })
        return undefined
      }
      if (!call || call.callId !== text(frame.callId)) return undefined
      if (frame.action === 'accept') connect(classId)
      if (frame.action === 'reject' || frame.action === 'end') end(classId)
      if (frame.action === 'signal') call.signals.push(fields(frame))
      if (frame.action === 'heartbeat') return answer({ action: 'heartbeat', callId: call.callId })
      changed()
      return undefined
    },
  })

  return {
    onDesk: (classId: number) => lines(classId).call ?? null,
    /** The head teacher calls the classroom, perhaps for one pupil. */
    ring: (student = '', classId?: ClassId) => ringUp(classId, { by: 'teacher', teacher: HEAD_TEACHER.name, student }),
    /** A teacher takes the classroom's call. */
    answer: (classId?: ClassId) => connect(classId),
    hangUp: (classId?: ClassId, reason = 'hangup') => end(classId, reason),
    /** Passes on what the teacher's phone sends to set up the connection for the voices. */
    signal: (signal: object, classId?: ClassId) => say(classId, { action: 'signal', callId: lines(classId).call?.callId, signal }),
  }
}
