import type { Connection } from '../../connection/main/connection'
import { failure, type Outcome } from '../../desktop/shared/outcome'
import { firstText } from '../../desktop/shared/read'

interface ClassQuestion {
  /** Makes the path from the id of the class, which is encoded for an address already. */
  path: (classId: string) => string
  query?: Readonly<Record<string, string | number>>
  timeoutMs?: number
  explicit?: boolean
  /** Said when the school refuses without a reason, or when its answer makes no sense. */
  failed?: string
}

export type ReadForClass = ReturnType<typeof createClassReader>

/** Reads what the school knows of the class that a page names. `take` returns undefined for an answer that makes no sense. */
export function createClassReader({ request }: Pick<Connection, 'request'>) {
  return async <Data>(
    wanted: unknown,
    { path, failed = '加载失败，请稍后重试', ...question }: ClassQuestion,
    take: (data: unknown) => Data | undefined,
  ): Promise<Outcome<{ data: Data }>> => {
    const classId = firstText(wanted, 'classId')
    const answer = await request({ ...question, path: path(encodeURIComponent(classId)), classId, failed })
    if (!answer.success) return failure(answer.message)
    const data = take(answer.body.data)
    return data === undefined ? failure(failed) : { success: true, data }
  }
}
