import { createHash } from 'node:crypto'

// Credentials follow from what they stand for, so that a client stays logged in when the school is started anew.
const derive = (...parts: unknown[]) =>
  createHash('sha256')
    .update(['school', ...parts].join('\n'))
    .digest('hex')

export const classSession = (classId: number) => `class-${derive('class', classId).slice(0, 40)}`
export const teacherSession = (teacherId: number) => `teacher-${derive('teacher', teacherId).slice(0, 40)}`
export const deviceToken = (deviceUid: string) => `device-${derive('device', deviceUid).slice(0, 40)}`
export const deviceId = (deviceUid: string) => Number.parseInt(derive('id', deviceUid).slice(0, 7), 16)
