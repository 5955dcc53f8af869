import { createHash } from 'node:crypto'
import type { ProtectedText } from '../../desktop/main/protected-text'
import type { Settings } from '../../desktop/main/settings'
import { text } from '../../desktop/shared/read'
import type { AuthData } from '../shared/auth'
import { knownClasses, sameSchools } from '../shared/settings'
import { baseUrlOf, type SchoolServer } from './server-config'

export type SchoolAddresses = ReturnType<typeof createSchoolAddresses>

/**
 * What this PC keeps of a class lies under the address of its school. That may change with an update: two addresses are one
 * school once it has accepted at the new one a login that was made at the other, or the same pass phrase for the same class.
 * Nothing else says so, since another school may have a class of the same number.
 */
export function createSchoolAddresses({
  server,
  settings,
  protectedText,
  knownLogin,
}: {
  server: Pick<SchoolServer, 'getDesktopServerBaseUrl' | 'endpoints'>
  settings: Pick<Settings, 'get' | 'set'>
  protectedText: ProtectedText
  knownLogin: () => AuthData | null
}) {
  /** The server's address at the start. A standby server serves the same school, and must not hide what is known. */
  const own = server.getDesktopServerBaseUrl()
  /** Each school's addresses, the first of which names what is kept. They are read from the disk only at a start. */
  let schools = settings.get(sameSchools)
  const allOf = (address: string) => schools.find((addresses) => addresses.includes(address)) ?? [address]
  const keptAt = () => text(knownLogin()?.keptAt)

  /**
   * The address under which a class's things are kept. Those of a login from before an update stay under the address where it was
   * made, also before the school has answered.
   */
  function addressOf(classId: unknown): string {
    const isOfLogin = text(knownLogin()?.classId) === text(classId)
    const [first = own] = allOf((isOfLogin && keptAt()) || own)
    return first
  }

  /** Whose things lie at the present address. They must not vanish behind those of another one. */
  const classesHere = () => Object.keys(settings.get(knownClasses)[allOf(own)[0] ?? own] ?? {})

  return {
    addressOf,

    /**
     * Completes a login that the school has just given. After a move it says where the class's things lie, if the class had the same
     * pass phrase there: the login from before may have been refused, and is gone.
     */
    findKept(auth: AuthData): AuthData {
      const [classId, phrase] = [text(auth.classId), markOf(auth)]
      if (!phrase || classesHere().includes(classId)) return auth
      const found = Object.entries(settings.get(knownClasses)).find(
        ([, { [classId]: mark }]) => mark && protectedText.unprotect(mark) === phrase,
      )
      return found ? { ...auth, keptAt: found[0] } : auth
    },

    /** Call when a class has logged in or goes on, so that it is known again after a move. */
    noteClass(auth: AuthData): void {
      const [classId, phrase] = [text(auth.classId), markOf(auth)]
      const address = addressOf(classId)
      const known = settings.get(knownClasses)
      const mark = known[address]?.[classId]
      if (mark !== undefined && (!phrase || protectedText.unprotect(mark) === phrase)) return
      try {
        const classes = { ...known[address], [classId]: phrase && protectedText.protect(phrase) }
        settings.set(knownClasses, { ...known, [address]: classes })
      } catch (error) {
        console.warn('[auth] not kept yet which class has logged in:', error)
      }
    },

    /** The name under which this PC keeps what belongs to a class: one for each school and class. */
    storageKey: (classId: unknown): string =>
      createHash('sha256')
        .update(JSON.stringify([addressOf(classId), text(classId)]))
        .digest('hex'),

    /** All addresses that the class's school has or had, in both forms in which files name them. */
    schoolAddresses(): string[] {
      const known = [own, ...server.endpoints.map(({ apiOrigin }) => apiOrigin), ...allOf(own), ...allOf(keptAt() || own)]
      return [...new Set(known.flatMap((address) => [baseUrlOf(new URL(address)), new URL(address).origin]))]
    },

    /** Call when the school has accepted the login at its present address. */
    noteAccepted(): void {
      const before = allOf(keptAt() || own)
      if (before.includes(own) || classesHere().some((classId) => classId !== text(knownLogin()?.classId))) return
      const joined = [...before, ...allOf(own)]
      schools = [...schools.filter((addresses) => !addresses.some((address) => joined.includes(address))), joined]
      console.info('[auth] the school has moved:', joined.join(' → '))
      try {
        settings.set(sameSchools, schools)
      } catch (error) {
        // The login still says where it came from, and is accepted again.
        console.warn('[auth] not kept yet that the school has moved:', error)
      }
    },
  }
}

/** Enough to tell apart the classes that have one number at two schools. */
const MARK_LENGTH = 3

/**
 * Stands for the pass phrase of a login, also after the class has logged out. A phrase has few digits, and whoever tries them all would
 * find it by its whole digest, but hundreds of phrases share this mark. A teacher's phone logs in with a session of its own, and may
 * bring the class's phrase along.
 */
function markOf({ loginMethod, token, classToken }: AuthData): string {
  const phrase = text(loginMethod === 'qr' ? classToken : token)
  return phrase && createHash('sha256').update(phrase).digest('hex').slice(0, MARK_LENGTH)
}
