import { createHash } from 'node:crypto'
import type { Connection } from '../../connection/main/connection'
import type { Settings } from '../../desktop/main/settings'
import { firstText } from '../../desktop/shared/read'
import type { QuizClassScope } from '../shared/quiz'
import { quizClassCodes } from '../shared/settings'

/**
 * The class that is logged in, as devices know it. Boards keep the code for years, so it is made once: a standby server has
 * another address, and the school's number may be put right later.
 */
export function createClassCodes({
  connection: { addressOf, storageKey, readAuthData },
  settings,
}: {
  connection: Pick<Connection, 'addressOf' | 'storageKey' | 'readAuthData'>
  settings: Pick<Settings, 'get' | 'set'>
}) {
  /** A disk that takes nothing must not keep the class from its quizzes: the code is the same when it is made again. */
  function keep(codes: ReturnType<typeof quizClassCodes.read>): void {
    try {
      settings.set(quizClassCodes, codes)
    } catch (error) {
      console.warn('[quiz] the code of the class is not kept yet:', error)
    }
  }
  return (): QuizClassScope | null => {
    const auth = readAuthData()
    const cut = (...names: string[]) => firstText(auth, ...names).slice(0, 80)
    const classId = cut('classId')
    if (!classId) return null
    const schoolId = cut('schoolId')
    const codes = settings.get(quizClassCodes)
    const place = storageKey(classId)
    const made = () =>
      createHash('sha256')
        .update(`${addressOf(classId).slice(0, 200)}|${schoolId}|${classId}`)
        .digest('hex')
        .slice(0, 24)
    const key = codes[place] ?? made()
    if (!codes[place]) keep({ ...codes, [place]: key })
    return { key, classId, schoolId, className: cut('className') || classId }
  }
}
