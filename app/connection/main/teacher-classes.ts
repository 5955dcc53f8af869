import { fields, list } from '../../desktop/shared/read'
import { bearer, succeeded } from '../shared/envelope'
import type { Http, HttpReply } from './http'
import type { SchoolServer } from './server-config'

/** Asks for the classes of the teacher whose session the login holds. */
export function requestTeacherClasses({ http, server }: { http: Http; server: SchoolServer }, auth: unknown): Promise<HttpReply> {
  return http({
    url: `${server.getServerOrigin()}/api/v2/teacher-class-management/my-classes`,
    headers: { ...bearer(auth), Accept: 'application/json' },
    timeoutMs: 15_000,
  })
}

export function classesIn(reply: HttpReply): readonly unknown[] {
  return succeeded(reply) ? list(fields(fields(reply.body).data).classes) : []
}
