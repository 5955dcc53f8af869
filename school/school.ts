import type { ServerResponse } from 'node:http'
import { list, text } from '../app/desktop/shared/read'
import { classSession, deviceToken, teacherSession } from './credentials'
import { createDesk } from './desk'
import { createFaults, type Failure } from './faults'
import { joinFeatures } from './features'
import { createGateway, type Frame } from './gateway'
import type { ClassId, Ground } from './ground'
import { createHosts } from './hosts'
import { type Call, createWebServer, type Reply, refuse } from './http'
import { createReceived } from './received'
import { createRoutes } from './routes'
import { HEAD_TEACHER, type SchoolClass, sampleClasses } from './sample'

export type School = Awaited<ReturnType<typeof startSchool>>

/**
 * A small school to develop and test against: one HTTP server with its gateway, everything in memory. With `standbys` there
 * are two more, which take over when the first is gone, and all speak https.
 */
export async function startSchool({
  port = 0,
  now = Date.now,
  standbys = false,
  classes = sampleClasses(),
}: {
  port?: number
  now?: () => number
  standbys?: boolean
  classes?: ReturnType<typeof sampleClasses>
} = {}) {
  let latest = 0
  // Clients remember what they saw: a school started anew must not count from the beginning.
  const next = () => {
    latest = Math.max(latest + 1, now())
    return latest
  }
  const [ownClass] = classes
  const { received, keep, changed, waitFor, watch } = createReceived(now)
  const faults = createFaults()
  const routes = createRoutes({ classes, mayUse })
  const heard: Parameters<Ground['hear']>[0] = {}
  const snapshots: Parameters<Ground['snapshots']>[0] = {}
  const environment: (() => Record<string, string>)[] = []
  const gateway = createGateway({
    now,
    changed,
    classExists: (classId) => classes.some(({ id }) => String(id) === classId),
    accepted({ classId }, { isBasic }) {
      // A standby has no data of the class, and nobody can ask it for what was missed.
      if (isBasic) for (const frame of features.broadcasts.unacknowledged(classId)) push(frame, classId)
      else for (const module of Object.keys(snapshots)) push(snapshot(module, classId, { initial: true }), classId)
    },
    heard(frame, connection, device) {
      keep(received.frames, { connection, deviceUid: device?.deviceUid ?? '', frame })
      return device && (heard[frame.type]?.(frame, device) ?? undefined)
    },
  })

  const hosts = createHosts({ standbys, port, now, answer, upgrade: gateway.upgrade, drop: gateway.drop })
  const { origin } = hosts

  heard['class.data.sync.request'] = ({ clientRequestId, modules: wanted }, { classId }) => {
    const modules = list(wanted).map(text)
    for (const module of modules) push(snapshot(module, classId, { clientRequestId }), classId)
    const updatedAt = new Date(now()).toISOString()
    return { type: 'class.data.sync.completed', clientRequestId, success: true, classId, modules, updatedAt }
  }

  function findClass(classId: ClassId = ownClass.id): SchoolClass {
    const found = classes.find(({ id }) => String(id) === String(classId))
    if (!found) throw new Error('没有这个班级')
    return found
  }

  const push = (frame: Frame, classId: ClassId = ownClass.id) => {
    changed()
    return gateway.send(classId, { classId: String(classId), ...frame })
  }

  function snapshot(module: string, classId: ClassId, beside: object): Frame {
    const { data = null, updatedAt = now() } = snapshots[module]?.(Number(classId)) ?? {}
    return {
      type: 'class.data.snapshot',
      module,
      available: true,
      version: next(),
      updatedAt: new Date(updatedAt).toISOString(),
      data,
      ...beside,
    }
  }

  const features = joinFeatures({
    now,
    next,
    origin,
    hosts,
    classes,
    findClass,
    byClass(create) {
      const kept = new Map(classes.map((schoolClass) => [schoolClass, create(schoolClass)]))
      return (classId) => kept.get(findClass(classId)) as ReturnType<typeof create>
    },
    mayUse,
    routes: routes.add,
    openRoutes: routes.addOpen,
    hear: (frames) => void Object.assign(heard, frames),
    push,
    announce(scopes, classId = ownClass.id, beside) {
      push({ type: 'class.data.updated', scopes, updatedAt: new Date(now()).toISOString(), ...beside }, classId)
    },
    snapshots: (modules) => void Object.assign(snapshots, modules),
    pushSnapshot: (module, classId = ownClass.id) => void push(snapshot(module, classId, { reason: 'changed' }), classId),
    environment: (variables) => void environment.push(variables),
    received,
    keep,
    waitFor,
    changed,
    online: gateway.online,
    otherOnline: gateway.otherOnline,
  })

  const desk = createDesk({ classes, features, online: gateway.online, watch })

  async function answer(call: Call, response: ServerResponse): Promise<Reply | null> {
    const { method, path, query, headers, body } = call
    if (/^\/desk(\/|$)/.test(path)) return desk(call, response)
    const request = keep(received.requests, { method, path, query: Object.fromEntries(query), headers, body })
    const reply = (await faults.strike(call)) ?? (await routes.answer(call)) ?? refuse(404, '没有这个地址')
    Object.assign(request, { status: reply.status ?? 200 })
    changed()
    return reply
  }

  /** Whether a token may act for a class: the class's own credentials, its pass phrase, or its teacher's login. */
  function mayUse(token: string, classId: ClassId) {
    const found = classes.find(({ id }) => String(id) === String(classId))
    return !!found && [found.passPhrase, classSession(found.id), teacherSession(HEAD_TEACHER.id)].includes(token)
  }

  await hosts.start()
  const deskOrigin = standbys ? await openDeskServer() : origin()

  /** Opens a server for the desk alone, where teachers can switch the others off to see how the class goes on. */
  async function openDeskServer() {
    const { server, listen } = createWebServer(answer, now)
    const port = await listen(0)
    server.unref()
    return `http://127.0.0.1:${port}`
  }

  const school = {
    origin: origin(),
    gatewayUrl: hosts.gatewayUrl(),
    /** The certificate of its servers when they speak https. */
    certificate: hosts.certificate,
    /** The variables by which the client finds this school and all that it plays. */
    environment: Object.assign(hosts.environment(), ...environment.map((variables) => variables())) as Record<string, string>,
    deskUrl: `${deskOrigin}/desk`,
    /** The class most tests use: 三年级二班. */
    classId: ownClass.id,
    passPhrase: ownClass.passPhrase,
    classes,
    teacher: HEAD_TEACHER,

    /** Switches one server off, or all; `start` brings it back on the same port with all it knew. */
    stop: hosts.stop,
    start: hosts.start,

    /** Everything that came in. */
    received,
    waitFor,
    watch,
    online: gateway.online,
    openConnections: gateway.open,
    /** Waits until a PC of the class is connected and accepted. */
    connected: (classId: ClassId = ownClass.id) =>
      waitFor(() => gateway.online().find((device) => device.classId === String(classId)), `a PC of class ${classId}`),
    /** Sends any frame to the class's PC; says how many PCs it went to. */
    push,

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

  /** With what each feature offers: `school.timetable.change(…)`, `school.broadcasts.send(…)`. */
  return Object.assign(school, features)
}
