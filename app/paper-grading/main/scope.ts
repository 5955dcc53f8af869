import { createHash } from 'node:crypto'
import type { Connection } from '../../connection/main/connection'
import { refuse } from '../../desktop/shared/outcome'
import { firstText } from '../../desktop/shared/read'
import { numericId } from '../shared/task'

/** The class whose papers are meant, and its login. */
export interface PaperGradingScope {
  classId: string
  /** May be empty. */
  schoolId: string
  /** Names the class's folder, whatever server of the school answers and whoever logs in. */
  key: string
  /** Changes with each login. After waiting, it is compared before something is written. */
  session: string
}

export type ScopeNeeds = Pick<Connection, 'readAuthData' | 'authSession' | 'storageKey'>

export function scopeOf({ readAuthData, authSession, storageKey }: ScopeNeeds): PaperGradingScope {
  const auth = readAuthData()
  const classId = numericId(auth?.classId)
  if (!classId || !firstText(auth, 'sessionToken', 'token')) refuse('请先登录并选择班级')
  const session = createHash('sha256')
    .update(JSON.stringify(authSession.capture(auth)))
    .digest('hex')
  return { classId, schoolId: numericId(auth?.schoolId), key: storageKey(classId), session }
}
