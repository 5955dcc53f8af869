/*
 * Takes the roll, or a photo of the room, through the classroom's camera. `start` sends a command
 * and stores a roll call as asked; the classroom then reports to the session routes, which move it
 * on to running, review, done or failed. Results enter the attendance register either at once,
 * when the classroom finalizes them, or when the teacher confirms a review. Pictures are held in
 * memory and served from an open route under the address given when they were stored.
 */
import { fields, firstText, list } from '../../app/desktop/shared/read'
import type { ClassId, Ground } from '../ground'
import { ok, type Reply, refuse } from '../http'
import { HEAD_TEACHER } from '../sample'

declare module '../ground' {
  interface Features {
    smartAttendance: ReturnType<typeof smartAttendance>
  }
}

/** What a teacher may ask the classroom's camera for. */
export type RollCallKind = 'photo' | 'auto' | 'single' | 'board'

/**
 * The mode that travels with the command for each kind; a photo also has a command of its own.
 */
const MODES = { photo: 'snapshot', auto: 'auto', single: 'single_photo', board: 'teacher' } as const

interface RollCall {
  id: string
  classId: number
  kind: RollCallKind
  /** The id of the command that asked for the roll call. */
  messageId: string
  /**
   * A heartbeat turns asked into running, and review waits for `confirm`. The states in `OVER` are
   * final: the session routes refuse further reports.
   */
  state: 'asked' | 'running' | 'review' | 'done' | 'failed' | 'stopped'
  heartbeats: number
  /**
   * Replaced as a whole by each report of results, not added to.
   */
  results: { studentId: string; name: string; status: string }[]
  /** The addresses of the room's picture: as it was taken, and with everybody marked who was found. */
  picture: string
  annotated: string
  /**
   * How many crops have been stored, over all uploads.
   */
  crops: number
  failure: string
}

/**
 * Statuses that can be registered. A result with another one stays in the roll call but is passed
 * over by `register`.
 */
const STATES = ['present', 'late', 'leave', 'absent'] as const
const OVER: readonly RollCall['state'][] = ['done', 'failed', 'stopped']

/** The roll as the classroom's camera takes it. */
export function smartAttendance({ now, next, findClass, broadcasts, attendance, pupils, routes, openRoutes, changed, waitFor }: Ground) {
  const rollCalls = new Map<string, RollCall>()
  const pictures = new Map<string, Buffer>()

  /** Answers for a roll call that still runs. */
  const during =
    (answer: (rollCall: RollCall, body: unknown) => Reply) =>
    ({ part, body, classId }: { part: Record<string, string>; body: unknown; classId: number }): Reply => {
      const rollCall = rollCalls.get(part.id ?? '')
      // A roll call of another class gets the same answer as one that does not exist.
      if (rollCall?.classId !== classId) return refuse(404, '没有这次考勤')
      if (OVER.includes(rollCall.state)) return refuse(409, '本次考勤已经结束')
      const reply = answer(rollCall, body)
      // Runs after the handler has altered the roll call, and also when the handler itself
      // refuses.
      changed()
      return reply
    }

  // Stores a JPEG given as a base64 data URL and returns its address, or undefined for anything
  // else. The name is both the key in `pictures` and the end of the address, so the prefix here
  // must match the open route below.
  function keepPicture(dataUrl: unknown): string | undefined {
    const [, picture] = /^data:image\/jpeg;base64,(.+)$/.exec(String(dataUrl)) ?? []
    if (!picture) return undefined
    const name = `${next()}.jpg`
    pictures.set(name, Buffer.from(picture, 'base64'))
    return `/uploads/smart-attendance/${name}`
  }

  /** Registers the pupils that the roll call has judged so far; others get no record. */
  function register({ results, classId }: RollCall) {
    for (const { studentId, status } of results) {
      // The classroom sends ids as text, so the pupil's id is turned into text to compare.
      const pupil = pupils.of(classId).find(({ id }) => String(id) === studentId)
      const state = STATES.find((one) => one === status)
      if (pupil && state) attendance.mark(pupil, state, undefined, classId)
    }
  }

  const session = '/api/v2/smart-attendance/sessions/:id'
  routes({
    [`POST ${session}/heartbeat`]: during((rollCall) => {
      rollCall.heartbeats += 1
      // Other states stay as they are, so a late heartbeat does not take a roll call out of
      // review.
      if (rollCall.state === 'asked') rollCall.state = 'running'
      return ok()
    }),
    [`POST ${session}/results`]: during((rollCall, body) => {
      const { results, finalize, progressOnly } = fields(body)
      rollCall.results = list(results).map((result) => ({
        studentId: firstText(result, 'studentId'),
        name: firstText(result, 'studentName'),
        status: firstText(result, 'status'),
      }))
      if (rollCall.results.length === 0) return refuse(400, '没有学生结果')
      // A progress report leaves the state alone, even if it also says `finalize`. Otherwise
      // `finalize` ends the roll call, and without it the teacher has to confirm.
      if (progressOnly !== true) rollCall.state = finalize === true ? 'done' : 'review'
      // Cannot register twice: a roll call that was done before this report has already been
      // turned away by `during`.
      if (rollCall.state === 'done') register(rollCall)
      return ok({ saved: rollCall.results.length })
    }),
    [`POST ${session}/fail`]: during((rollCall, body) => {
      Object.assign(rollCall, { state: 'failed', failure: firstText(body, 'message') })
      return ok()
    }),
    [`POST ${session}/snapshot`]: during((rollCall, body) => {
      const { imageBase64, annotated, capturedAt, evidenceFrame, completeSnapshot } = fields(body)
      const url = keepPicture(imageBase64)
      // Refused before anything is changed, so an unreadable photo neither replaces an address nor
      // ends the roll call.
      if (!url) return refuse(400, '照片无法读取')
      rollCall[annotated === true ? 'annotated' : 'picture'] = url
      if (completeSnapshot === true) rollCall.state = 'done'
      const expiresAt = new Date(now() + 7 * 86_400_000).toISOString()
      return ok({
        url,
        bytes: pictures.get(url.split('/').at(-1) ?? '')?.length,
        capturedAt,
        expiresAt,
        evidenceFrame: evidenceFrame === true,
      })
    }),
    [`POST ${session}/crops`]: during((rollCall, body) => {
      // Unreadable crops are left out and the others kept: of three with one broken, two are
      // returned and counted.
      const uploaded = list(fields(body).crops).flatMap((crop) => {
        const url = keepPicture(fields(crop).imageBase64)
        const { studentId, capturedAt, croppedAt } = fields(crop)
        return url ? [{ studentId, url, capturedAt, croppedAt }] : []
      })
      rollCall.crops += uploaded.length
      return ok({ uploaded })
    }),
  })
  openRoutes({
    'GET /uploads/smart-attendance/:name': ({ part }) => {
      const body = pictures.get(part.name ?? '')
      return body ? { headers: { 'Content-Type': 'image/jpeg' }, body } : refuse(404, '照片已过期')
    },
  })

  /** What the classroom says, unless its PC refused the command. */
  function shown(rollCall: RollCall) {
    const refused = broadcasts.acknowledgements.find(({ messageId, status }) => messageId === rollCall.messageId && status === 'failed')
    return refused ? { ...rollCall, state: 'failed' as const, failure: refused.errorMessage ?? '' } : rollCall
  }

  return {
    /** The newest first. */
    onDesk: (classId: number) =>
      [...rollCalls.values()]
        .filter((rollCall) => rollCall.classId === classId)
        .slice(-10)
        .reverse()
        .map(shown),
    /** A teacher asks for a photo of the room, or for the roll. Returns the id of its session. */
    start(kind: RollCallKind, to?: ClassId): string {
      // Settles which class is meant when none is given, since the stored number is later compared
      // with that of the reporting PC.
      const classId = findClass(to).id
      const id = `roll-${next()}`
      const command = kind === 'photo' ? 'smart-attendance:snapshot' : 'smart-attendance:start'
      const instructions = { sessionId: id, mode: MODES[kind], teacherName: HEAD_TEACHER.name }
      // Sent before the roll call is stored, because its id is needed to recognise a refusal.
      const messageId = broadcasts.command(command, instructions, { classId })
      rollCalls.set(id, {
        ...{ id, classId, kind, messageId, state: 'asked', heartbeats: 0, results: [], picture: '', annotated: '', crops: 0, failure: '' },
      })
      return id
    },
    /** Ends whatever the classroom's camera is doing. */
    stop(to?: ClassId): string {
      const classId = findClass(to).id
      for (const rollCall of rollCalls.values()) {
        // One in review is left alone, so its results can still be confirmed after the camera has
        // stopped.
        if (rollCall.classId === classId && ['asked', 'running'].includes(rollCall.state)) rollCall.state = 'stopped'
      }
      return broadcasts.command('smart-attendance:stop', {}, { classId })
    },
    /** The teacher agrees with what came out. */
    confirm(id: string): void {
      const rollCall = rollCalls.get(id)
      // A second confirmation throws, as the first one has moved the state to done.
      if (rollCall?.state !== 'review') throw new Error('没有等待确认的考勤')
      rollCall.state = 'done'
      register(rollCall)
      changed()
    },
    /** Waits until a roll call has reached this state. */
    reached: (id: string, state: RollCall['state']) =>
      waitFor(() => {
        // Undefined means not yet. The state is taken from `shown`, so waiting for `failed` also
        // ends when the PC refuses the command.
        const rollCall = rollCalls.get(id)
        return rollCall && shown(rollCall).state === state ? shown(rollCall) : undefined
      }, `${id} to be ${state}`),
  }
}
