import { fields, text } from '../app/desktop/shared/read'
import { classSession, deviceToken, teacherSession } from './credentials'
import { createDevices } from './devices'
import { createFaults, type Failure } from './faults'
import { ALREADY_ONLINE, ALREADY_ONLINE_TEXT, createGateway, type Frame } from './gateway'
import { type Call, createWebServer, findRoute, type Reply, refuse } from './http'
import { createLogin, type ScanStatus } from './login'
import { createReceived } from './received'
import { HEAD_TEACHER, SCHOOL, sampleClasses } from './sample'

export type School = Awaited<ReturnType<typeof startSchool>>

/** A small school to develop and test against: one HTTP server with its gateway, everything in memory. */
export async function startSchool({ port = 0, now = Date.now }: { port?: number; now?: () => number } = {}) {
  const classes = sampleClasses()
  const [ownClass] = classes as [(typeof classes)[number]]
  const { received, add, changed, waitFor, watch } = createReceived(now)
  const faults = createFaults()
  const web = createWebServer(answer, now)
  const origin = () => `http://127.0.0.1:${port}`

  const gateway = createGateway({
    now,
    changed,
    classExists: (classId) => classes.some(({ id }) => String(id) === classId),
    heard(frame, device) {
      add('frames', { deviceUid: device?.deviceUid ?? '', frame })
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
  const route = findRoute({ ...login.routes, ...devices.routes })

  async function answer(call: Call): Promise<Reply | null> {
    const { method, path, query, headers, body } = call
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
    const found = classes.find(({ id }) => String(id) === classId)
    return !!found && [found.passPhrase, classSession(found.id), teacherSession(HEAD_TEACHER.id)].includes(token)
  }

  async function start() {
    port = await web.listen(port)
  }

  async function stop() {
    gateway.drop()
    faults.recover()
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
    /** Waits until a PC of the class is connected and accepted. */
    connected: (classId: string | number = ownClass.id) =>
      waitFor(() => gateway.online().find((device) => device.classId === String(classId)), `a PC of class ${classId}`),

    /** Sends any frame to the class's PC; says how many PCs it went to. */
    push: (frame: Frame, classId: string | number = ownClass.id) => gateway.send(classId, frame),

    /** What the teacher's phone does with the code on the screen. */
    async scan(status: ScanStatus = 'success') {
      const state = await waitFor(login.waitingScan, 'a login code on the screen')
      login.answerScan(state, status)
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
    /** Another PC takes the class's place. */
    logInElsewhere(classId: string | number = ownClass.id) {
      gateway.send(classId, { type: 'error', code: ALREADY_ONLINE, message: ALREADY_ONLINE_TEXT })
    },
    /** What a PC needs to speak for itself, for tests without a client. */
    deviceToken,
  }
}
