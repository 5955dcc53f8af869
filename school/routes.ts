import { fields, first, text } from '../app/desktop/shared/read'
import type { Ground } from './ground'
import { type Call, type Handle, type Reply, type Routes, refuse } from './http'
import type { SchoolClass } from './sample'

/** The routes of all features, each known by method and path: `'GET /api/v2/homework/:id'`. */
export function createRoutes({ classes, mayUse }: { classes: SchoolClass[] } & Pick<Ground, 'mayUse'>) {
  const known = new Map<string, { method: string; pattern: RegExp; handle: Handle }>()

  function addOpen(routes: Routes) {
    for (const [route, handle] of Object.entries(routes)) {
      if (known.has(route)) throw new Error(`Two features of the school answer ${route}`)
      const [method = '', path = ''] = route.split(' ')
      known.set(route, { method, pattern: new RegExp(`^${path.replace(/:(\w+)/g, '(?<$1>[^/]+)')}$`), handle })
    }
  }

  const add: Ground['routes'] = (routes) =>
    addOpen(
      Object.fromEntries(
        Object.entries(routes).map(([route, handle]) => [
          route,
          async (call: Call) => {
            const named = classNamed(call)
            const own = classes.find(({ id }) => (named ? String(id) === named : mayUse(call.token, id)))
            if (!own || !mayUse(call.token, own.id)) return refuse(401, '登录已过期，请重新登录')
            return pageOf(await handle({ ...call, classId: own.id }), call.query)
          },
        ]),
      ),
    )

  return {
    add,
    addOpen,
    async answer(call: Call): Promise<Reply | undefined> {
      for (const { method, pattern, handle } of known.values()) {
        const match = method === call.method && pattern.exec(call.path)
        if (match) return handle({ ...call, part: { ...match.groups } })
      }
      return undefined
    },
  }
}

const classNamed = ({ part, query, body }: Call) =>
  part.classId ?? query.get('classId') ?? query.get('class_id') ?? text(first(body, 'classId', 'class_id'))

function pageOf(reply: Reply, query: URLSearchParams): Reply {
  const { data, ...envelope } = fields(reply.body)
  if (!Array.isArray(data) || !query.has('limit')) return reply
  const pageSize = Number(query.get('limit'))
  const start = (Number(query.get('page') ?? 1) - 1) * pageSize
  const pagination = { total: data.length, pageSize }
  return { ...reply, body: { ...envelope, data: data.slice(start, start + pageSize), pagination } }
}
