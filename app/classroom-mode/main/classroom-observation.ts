import type { Connection } from '../../connection/main/connection'
import type { Clock } from '../../desktop/main/clock'
import { summarize } from '../shared/classroom-evaluation'
import type { RunMode } from '../shared/classroom-session'
import type { KeptSession } from './classroom-records'
import type { ClassroomSessions, SessionState } from './classroom-sessions'

const REPORT_EVERY_MS = 15_000
const ANSWER_MS = 8000
const TREND_SAMPLES = 60

/** Lets teachers see from afar how a session goes. Nobody misses a report that did not arrive. */
export function reportObservations({
  clock,
  connection,
  sessions,
  runMode,
}: {
  clock: Clock
  connection: Pick<Connection, 'request'>
  sessions: Pick<ClassroomSessions, 'on'>
  runMode: () => RunMode
}): void {
  let lastAt = Number.NEGATIVE_INFINITY

  function report(
    { mode, startedAt, evaluation, samples }: KeptSession,
    said: Omit<SessionState, 'state'> & { state: string },
    classId: string,
  ): void {
    lastAt = clock.steadyNow()
    const { score = null, validSeconds = 0, coverage = 0 } = evaluation ? summarize(evaluation) : {}
    const trend = samples.slice(-TREND_SAMPLES).map(({ t, v }) => ({ t, v }))
    const body = { mode, runMode: runMode(), sessionStartedAt: startedAt, ...said, score, validSeconds, coverage, trend }
    void connection.request({
      method: 'POST',
      path: '/devices/classroom-data/report',
      body,
      classId,
      credentials: ['sessionToken', 'token', 'accessToken'],
      timeoutMs: ANSWER_MS,
    })
  }

  sessions.on('heard', (session, state, classId) => {
    if (clock.steadyNow() - lastAt >= REPORT_EVERY_MS) report(session, state, classId)
  })
  sessions.on('left', (session, { dbfs }, classId) => report(session, { dbfs, state: 'ended', reason: '检测已结束' }, classId))
}
