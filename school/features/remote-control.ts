import { fields } from '../../app/desktop/shared/read'
import type { ClassId, Ground } from '../ground'

declare module '../ground' {
  interface Features {
    remoteControl: ReturnType<typeof remoteControl>
  }
}

/** What a teacher can do to the classroom's PC from afar. Each returns the id of its command. */
export function remoteControl({ now, broadcasts, devices, online }: Ground) {
  const send = (name: string, instructions: object, classId?: ClassId) =>
    broadcasts.command(name, { issuedAt: now(), ...instructions }, { classId })

  return {
    /** The plan that the class's PC has told of last, and whether it is being shut down. */
    onDesk(classId: number) {
      const uid = online().find((device) => device.classId === String(classId))?.deviceUid
      const heartbeat = devices.heartbeats.filter(({ deviceUid }) => deviceUid === uid).at(-1)
      const { plan, countdownDeadline } = fields(fields(heartbeat?.metadata).remoteShutdown)
      const { shutdownAt, repeatDays } = fields(plan)
      return { shutdownAt: Number(shutdownAt) || 0, isWeekly: Array.isArray(repeatDays), isShuttingDown: Boolean(countdownDeadline) }
    },
    lock: (unlockCode: string, classId?: ClassId) => send('lock_app', { unlockCode }, classId),
    unlock: (classId?: ClassId) => send('unlock_app', {}, classId),
    /** Windows' own lock. */
    lockSession: (classId?: ClassId) => send('lock_system', {}, classId),
    shutDown: (classId?: ClassId) => send('shutdown_system', {}, classId),
    /** Once, at a time; or every week, on days from 0 = Sunday. */
    planShutdown: (plan: { shutdownAt: number } | { repeatDays: number[]; time: string }, classId?: ClassId) =>
      send('schedule_shutdown', plan, classId),
    cancelShutdown: (classId?: ClassId) => send('cancel_shutdown_schedule', {}, classId),
    launch: (appId: string, classId?: ClassId) => send('launch_app', { appId }, classId),
  }
}
