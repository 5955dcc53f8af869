import type { Connection } from '../../connection/main/connection'
import type { Outcome } from '../../desktop/shared/outcome'
import { fields, firstText, isTrue, list } from '../../desktop/shared/read'
import { type PointsTemplate, readPointsTemplate } from '../shared/points-categories'
import type { ReadForClass } from './class-reader'

const ROUTE = '/points-templates'

/** The reasons that a teacher has written: the teacher's own where one has logged in, else the class's. */
export function createPointsTemplate({
  connection,
  readForClass,
}: {
  connection: Pick<Connection, 'readAuthData'>
  readForClass: ReadForClass
}) {
  const ask = <Data>(wanted: unknown, route: string, take: (data: unknown) => Data | undefined) =>
    readForClass(wanted, { path: () => `${ROUTE}/${route}`, timeoutMs: 10_000, explicit: true, failed: '自定义模板加载失败' }, take)

  return async (wanted: unknown): Promise<Outcome<{ data: PointsTemplate | null }>> => {
    if (!isTeacher(connection.readAuthData())) return ask(wanted, 'classroom-current', readTemplate)
    const own = await ask(wanted, 'my-templates', (data) => (Array.isArray(data) ? { id: chosenTemplate(data) } : undefined))
    if (!own.success) return own
    return own.data.id ? ask(wanted, `my-templates/${encodeURIComponent(own.data.id)}`, readTemplate) : { success: true, data: null }
  }
}

/** Whether a teacher has logged in, by the way of the login or by credentials of the kind that only people have. */
const isTeacher = (auth: unknown) =>
  firstText(auth, 'loginMethod') === 'qr' || /^eyJ[^.]*\.[^.]+\.[^.]+$/.test(firstText(auth, 'sessionToken', 'token'))

function chosenTemplate(templates: unknown): string {
  const isDefault = (template: unknown) => [fields(template).is_default, fields(template).isDefault].some(isTrue)
  return firstText(list(templates).find(isDefault) ?? list(templates)[0], 'id')
}

function readTemplate(data: unknown): PointsTemplate | null | undefined {
  if (data === null) return null
  return Array.isArray(fields(data).items) ? readPointsTemplate(data) : undefined
}
