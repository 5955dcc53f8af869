import type { ServerResponse } from 'node:http'
import { fields, firstText, list, text } from '../app/desktop/shared/read'
import { type Broadcast, createBroadcasts } from './broadcasts'
import { classDataRoutes, createClassRecord } from './class-data'
import { classSession, deviceToken, teacherSession } from './credentials'
import { createDesk } from './desk'
import { createDeskView } from './desk-view'
import { createDevices } from './devices'
import { createFaults, type Failure } from './faults'
import { createGateway, type Frame } from './gateway'
import { type Call, createWebServer, findRoute, ok, type Reply, refuse } from './http'
import { createLogin, type ScanStatus } from './login'
import { mediaRoutes } from './media'
import { createReceived } from './received'
import { HEAD_TEACHER, SCHOOL, sampleClasses } from './sample'

export type School = Awaited<ReturnType<typeof startSchool>>

/** A small school to develop and test against: one HTTP server with its gateway, everything in memory. */
export async function startSchool({ port = 0, now = Date.now }: { port?: number; now?: () => number } = {}) {
  let latest = 0
  // Clients remember what they saw: a school started anew must not count from the beginning.
  const next = () => {
    latest = Math.max(latest + 1, now())
    return latest
  }
  const push = (classId: string | number, frame: Frame) => gateway.send(classId, frame)
  const [ownClass, ...otherClasses] = sampleClasses().map((schoolClass) => createClassRecord(schoolClass, { now, next, push }))
  if (!ownClass) throw new Error('A school needs a class')
  const classes = [ownClass, ...otherClasses]
  const { received, add, changed, waitFor, watch } = createReceived(now)
  const faults = createFaults()
  const web = createWebServer(answer, now)
  const origin = () => `http://127.0.0.1:${port}`

  const gateway = createGateway({
    now,
    changed,
    classExists: (classId) => !!findClass(classId),
    accepted({ classId }) {
      const record = findClass(classId)
      for (const module of record?.snapshotModules ?? []) push(classId, record?.snapshot(module, { initial: true }) as Frame)
    },
    reply(frame, { classId }) {
      if (frame.type !== 'class.data.sync.request') return undefined
      const { clientRequestId } = frame
      const modules = list(frame.modules).map(text)
      for (const module of modules) push(classId, findClass(classId)?.snapshot(module, { clientRequestId }) as Frame)
      return {
        type: 'class.data.sync.completed',
        clientRequestId,
        success: true,
        classId,
        modules,
        updatedAt: new Date(now()).toISOString(),
      }
    },
    heard(frame, connection, device) {
      add('frames', { connection, deviceUid: device?.deviceUid ?? '', frame })
      if (frame.type === 'broadcast.delivery.ack') {
        add('acknowledgements', {
          messageId: text(frame.messageId),
          status: text(frame.status),
          action: text(frame.action) || undefined,
          errorMessage: text(frame.errorMessage) || undefined,
          classId: text(frame.classId),
          deviceId: text(frame.deviceId),
        })
      }
    },
  })
  const login = createLogin({ now, classes, teacher: HEAD_TEACHER, schoolId: SCHOOL.id, schoolName: SCHOOL.name, origin })
  const devices = createDevices({ now, mayUse, otherOnline: gateway.otherOnline })
  const broadcasts = createBroadcasts({ now, next, teacher: HEAD_TEACHER, origin, send: push, mayUse, changed })
  const route = findRoute({
    ...login.routes,
    ...devices.routes,
    ...broadcasts.routes,
    ...classDataRoutes(classes, mayUse, broadcasts.noticesOf),
    ...mediaRoutes,
    'GET /health/continuity': () => ok({ enabled: true, active: true, node: '8', epoch: 1, profile: 'full' }),
    'GET /health/ready': () => ok({ status: 'ready', dependencies: { mysql: { ok: true }, redis: { ok: true } } }),
    'POST /api/v2/message-delivery/confirm': ({ body }) => {
      add('confirmations', {
        messageId: firstText(body, 'message_id'),
        classId: firstText(body, 'class_id'),
        feedbackType: firstText(body, 'feedback_type'),
        feedbackText: firstText(body, 'feedback_text'),
      })
      return ok(undefined, { message: '反馈已送达老师' })
    },
  })

  const findClass = (classId: string | number) => classes.find(({ id }) => String(id) === String(classId))

  const desk = createDesk({
    ...createDeskView({ classes, online: gateway.online, login, devices, broadcasts, received, changed }),
    watch,
  })

  async function answer(call: Call, response: ServerResponse): Promise<Reply | null> {
    const { method, path, query, headers, body } = call
    if (/^\/desk(\/|$)/.test(path)) return desk(call, response)
    const request = add('requests', { method, path, query: Object.fromEntries(query), headers, body })
    const found = route(method, path)
    const reply = (await faults.strike(call)) ?? (await found?.handle({ ...call, part: found.part })) ?? refuse(404, '没有这个地址')
    Object.assign(request, { status: reply.status ?? 200 })
    if (path === '/api/v2/devices/heartbeat' && !reply.status) add('heartbeats', fields(body))
    changed()
    return reply
  }

  /** The class's own credentials, its pass phrase, or its teacher's login. */
  function mayUse(token: string, classId: string) {
    const found = findClass(classId)
    return !!found && [found.passPhrase, classSession(found.id), teacherSession(HEAD_TEACHER.id)].includes(token)
  }

  async function start() {
    port = await web.listen(port)
  }

  async function stop() {
    gateway.drop()
    await web.close()
  }

  web.server.on('upgrade', (request, socket, head) => {
    if (new URL(request.url ?? '/', origin()).pathname === '/ws') gateway.upgrade(request, socket, head)
    else socket.destroy()
  })
  await start()

  return {
    origin: origin(),
    gatewayUrl: `ws://127.0.0.1:${port}/ws`,
    deskUrl: `${origin()}/desk`,
    /** The class most tests use: 三年级二班. */
    classId: ownClass.id,
    passPhrase: ownClass.passPhrase,
    classes,
    teacher: HEAD_TEACHER,

    /** Switches the server off; `start` brings it back on the same port with all it knew. */
    stop,
    start,

    /** Everything that came in. */
    received,
    waitFor,
    watch,
    online: gateway.online,
    openConnections: gateway.open,
    /** Waits until a PC of the class is connected and accepted. */
    connected: (classId: string | number = ownClass.id) =>
      waitFor(() => gateway.online().find((device) => device.classId === String(classId)), `a PC of class ${classId}`),

    /** Sends to 三年级二班 unless told otherwise; returns the message's id. Classes that are away catch up later. */
    broadcast: (message: Broadcast) => broadcasts.broadcast({ classId: ownClass.id, ...message }),
    /** A teacher's remote command. */
    command: (command: string, instructions: object = {}, message: Broadcast = {}) =>
      broadcasts.broadcast({
        classId: ownClass.id,
        messageType: 'command',
        content: JSON.stringify(instructions),
        metadata: { command },
        ...message,
      }),
    /** What the classroom's PC did with a message. */
    acknowledged: (messageId: string) =>
      waitFor(() => received.acknowledgements.find((item) => item.messageId === messageId), `the acknowledgement of ${messageId}`),
    /** What the class answered. */
    confirmed: (messageId: string) =>
      waitFor(() => received.confirmations.find((item) => item.messageId === messageId), `the answer to ${messageId}`),

    // The class's PC hears of each change at once.
    changeTimetable: ownClass.changeTimetable,
    changeSeats: ownClass.changeSeats,
    changeDuty: ownClass.changeDuty,
    changeTodo: ownClass.changeTodo,

    /** Sends any frame to the class's PC; says how many PCs it went to. */
    push: (frame: Frame, classId: string | number = ownClass.id) => push(classId, frame),

    /** What the teacher's phone does with the code on the screen. */
    async scan(status: ScanStatus = 'success') {
      await waitFor(login.waitingScan, 'a login code on the screen')
      login.answerScan(status)
      changed()
    },

    /** Whether a class must ask before it quits or logs out. */
    exitApproval: devices.exitApproval,
    /** Answers a class that asks to quit or log out. */
    async decideExit(decision: 'approved' | 'rejected', note?: string) {
      const request = await waitFor(() => devices.waitingExits()[0], 'a class that asks to leave')
      devices.decideExit(request.id, decision, note)
      changed()
    },

    /** Requests whose path begins so fail. */
    fail: (route: string, failure?: Failure) => faults.fail(route, failure),
    /** Requests whose path begins so take longer. */
    delay: (route: string, ms: number) => faults.delay(route, ms),
    /** Requests are taken and not answered. */
    stopAnswering: () => faults.stopAnswering(),
    /** The gateway keeps its connections and says nothing more, to new ones neither. */
    goSilent: () => gateway.setSilent(true),
    /** The gateway turns away every identity with this error. */
    refuseIdentity: (code: string, message?: string) => gateway.refuse(code, message),
    /** Ends every fault above. */
    recover() {
      faults.recover()
      gateway.setSilent(false)
      gateway.refuse(null)
    },
    /** Cuts every connection of the gateway, with a close code when one is given. */
    dropConnections: (code?: number) => gateway.drop(code),
    /** What a PC needs to speak for itself, for tests without a client. */
    deviceToken,
  }
}
