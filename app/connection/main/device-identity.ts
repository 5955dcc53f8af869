import type { Clock } from '../../desktop/main/clock'
import type { Settings } from '../../desktop/main/settings'
import { fields, text } from '../../desktop/shared/read'
import type { AuthData } from '../shared/auth'
import type { AuthSession } from './auth-session'
import { resolveInstallationDeviceUid, shortStableHash } from './device-registration-policy'

export interface DeviceIdentityNeeds {
  clock: Clock
  settings: Settings
  authSession: AuthSession
  readAuthData: () => AuthData | null
  version: string
}

/** The name that this installation keeps at the school through every login. */
export function createDeviceIdentity({ clock, settings, authSession, readAuthData, version }: DeviceIdentityNeeds) {
  /** The login as it is to be used with the server, its UID settled here, in the settings and in the saved login. */
  function prepareStableDesktopDeviceIdentity(authData: AuthData) {
    const scope = authSession.capture(authData)
    const knownUids = fields(settings.getSync('desktopDevice.uid'))
    const ownClass = text(authData.classId) || 'unknown'
    const { deviceUid, migrated, resetDeviceCredentials, legacyDeviceUid } = resolveInstallationDeviceUid({
      authDeviceUid: authData.deviceUid,
      globalDeviceUid: knownUids.stable,
      classDeviceUid: knownUids[ownClass],
    })
    settings.setSync('desktopDevice.uid', { ...knownUids, stable: deviceUid, [ownClass]: deviceUid })
    if (migrated) noteMigration(legacyDeviceUid)

    const changes = { deviceUid, ...(resetDeviceCredentials && { deviceId: undefined, deviceToken: undefined }) }
    if (resetDeviceCredentials || text(readAuthData()?.deviceUid) !== deviceUid) authSession.patch(scope, changes)
    return { authData: { ...authData, ...changes }, deviceUid, migrated }
  }

  function noteMigration(legacyDeviceUid: string) {
    try {
      settings.unsetSync('desktopDevice.registration')
    } catch (error) {
      console.warn('[device] unable to clear legacy registration cache:', error)
    }
    settings.setSync('desktopDevice.uidMigrationV3', {
      completedAt: clock.now(),
      previousUidHash: shortStableHash(legacyDeviceUid),
      clientVersion: version,
    })
    console.info('[device] legacy device UID migrated to installation-scoped identity')
  }

  return { prepareStableDesktopDeviceIdentity }
}

export type DeviceIdentity = ReturnType<typeof createDeviceIdentity>
