import { join } from 'node:path'
import { pause } from '../../desktop/main/clock'
import type { Core } from '../../desktop/main/core'
import type { ClientStart } from '../../desktop/main/process'
import { createAuthSession } from './auth-session'
import { createSocketOpener } from './gateway-socket'
import { createHttp, type Http } from './http'
import { createStreams, type OpenStream } from './http-stream'
import { createSavedLogin } from './saved-login'
import { createSchoolAddresses } from './school-addresses'
import { createSchoolClock } from './school-clock'
import { createRegister, createSchoolRequest, createSchoolStream } from './school-request'
import { createSchoolServer } from './server-config'
import { readServiceEndpoints, type ServiceEndpoint } from './service-endpoints'
import { createRouteManager } from './service-routes'
import { createServiceTransport, type ReachSchool } from './service-transport'
import { createTrustingAgent, systemRoots } from './trusted-roots'

const PROBE_TIMEOUT_MS = 3000

/** The way to the school, whichever of its servers is at work, and the login that opens it. */
export function createSchoolAccess(core: Core, { environment, identity }: Pick<ClientStart, 'environment' | 'identity'>) {
  const { clock, settings, protectedText, platform, version } = core
  const secureAgent = createTrustingAgent(systemRoots(core))
  const ask = createHttp({ secureAgent })
  const anyHttp: Http = async (request) => {
    // On an old PC, what a start asks the school would keep the class's screen waiting for a second.
    await core.firstPages
    return ask(request)
  }
  const anyStream = createStreams({ secureAgent })
  const endpoints = readServiceEndpoints(identity.serviceEndpoints)
  const server = createSchoolServer({ environment, identity, endpoints, version, platform, arch: process.arch })

  const routes = createRouteManager({
    endpoints: endpoints.endpoints,
    probe: ({ apiOrigin }: ServiceEndpoint, path: string) =>
      anyHttp({ url: apiOrigin + path, timeoutMs: PROBE_TIMEOUT_MS, noRedirects: true }),
    steadyNow: clock.steadyNow,
    onChange({ current }) {
      console.info('[service-route]', current.id, current.profile)
      server.moveTo(current)
    },
  })
  const reach: ReachSchool = server.failoverEnabled
    ? createServiceTransport({ routes, wait: (ms) => pause(clock, ms) })
    : ({ url, timeoutMs }, send) => send(url, timeoutMs)
  const schoolClock = createSchoolClock(core)
  const http = schoolClock.learnFrom(
    (request) => reach(request, (url, timeoutMs) => anyHttp({ ...request, url, timeoutMs })),
    (url) => url.startsWith(server.resolveServerUrl('/api/')),
  )
  const openStream: OpenStream = (request) => reach(request, (url) => anyStream({ ...request, url }))

  const savedLogin = createSavedLogin({ ...core, server, file: join(core.userData, 'auth.json') })
  const { readAuthData, writeAuthData } = savedLogin
  const authSession = createAuthSession({ read: readAuthData, write: writeAuthData, origin: server.getDesktopAuthOrigin, clock })
  const access = { clock, random: Math.random, settings, protectedText, platform, server, http, openStream, authSession, ...savedLogin }
  const request = createSchoolRequest(access)
  return {
    ...access,
    request,
    requestStream: createSchoolStream(access),
    register: createRegister({ request, readAuthData }),
    ...createSchoolAddresses(access),
    currentAddress: (url: string) => (server.failoverEnabled ? routes.rewrite(url) : url),
    schoolTime: schoolClock.schoolTime,
    isSchoolTimeKnown: schoolClock.isSchoolTimeKnown,
    secureAgent,
    /** For requests to one particular server, and to servers that are not the school's. */
    anyHttp,
    openSocket: createSocketOpener({ secureAgent }),
    routes: { ...routes, enabled: server.failoverEnabled },
  }
}

export type SchoolAccess = ReturnType<typeof createSchoolAccess>
