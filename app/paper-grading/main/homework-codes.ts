import type { Connection } from '../../connection/main/connection'
import type { Clock } from '../../desktop/main/clock'
import { orThrow, refuse } from '../../desktop/shared/outcome'
import { fields, number, text } from '../../desktop/shared/read'

const PAGE_SIZE = 500
const MOST_PAGES = 10
/** How long codes count as new, so that the school need not be asked for each paper of a collection. */
const FRESH_MS = 300_000

/** The codes that the school has printed for the class that is logged in. */
export function createHomeworkCodes({
  clock,
  connection: { request, readAuthData, storageKey },
}: {
  clock: Clock
  connection: Pick<Connection, 'request' | 'readAuthData' | 'storageKey'>
}) {
  let known: { key: string; at: number; codes: Promise<readonly unknown[]> } | undefined

  async function read(classId: string): Promise<unknown[]> {
    const codes: unknown[] = []
    for (let page = 1; page <= MOST_PAGES; page++) {
      const { data, body } = orThrow(await request({ path: '/student-homework-codes', query: { classId, page, pageSize: PAGE_SIZE } }))
      const rows = Array.isArray(data) ? data : fields(data).rows
      if (!Array.isArray(rows)) refuse('学生作业码格式无效，请刷新后重试')
      codes.push(...rows)
      const total = number(fields(body.pagination).total)
      if (rows.length < PAGE_SIZE || (total > 0 && page * PAGE_SIZE >= total)) return codes
    }
    return refuse('作业码数量过多，请缩小当前班级范围')
  }

  return async (isAnew = false): Promise<readonly unknown[]> => {
    const classId = text(readAuthData()?.classId)
    const key = storageKey(classId)
    const before = known?.key === key ? known : undefined
    if (before && !isAnew && clock.steadyNow() - before.at < FRESH_MS) return before.codes
    const reading = { key, at: clock.steadyNow(), codes: read(classId) }
    known = reading
    try {
      return await reading.codes
    } catch (error) {
      if (known === reading) known = before
      // While the school can't be reached, the codes that were read before count: they are still on the papers.
      if (before) return before.codes
      throw error
    }
  }
}
