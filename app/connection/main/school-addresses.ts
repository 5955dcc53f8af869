import { createHash } from 'node:crypto'
import type { Settings } from '../../desktop/main/settings'
import { text } from '../../desktop/shared/read'
import type { AuthData } from '../shared/auth'
import { sameSchools } from '../shared/settings'
import { baseUrlOf, type SchoolServer } from './server-config'

export type SchoolAddresses = ReturnType<typeof createSchoolAddresses>

/**
 * What this PC keeps of a class lies under the address of its school. That may change with an update: two addresses are one
 * school once it has accepted at the new one a login that was made at the other. Nothing else says so, since another school
 * may have a class of the same number.
 */
export function createSchoolAddresses({
  server,
  settings,
  knownLogin,
}: {
  server: Pick<SchoolServer, 'getDesktopServerBaseUrl' | 'endpoints'>
  settings: Pick<Settings, 'get' | 'set'>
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

  return {
    addressOf,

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
      if (before.includes(own)) return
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
