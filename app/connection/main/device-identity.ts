import type { Clock } from '../../desktop/main/clock'
import type { Settings } from '../../desktop/main/settings'
import { shortStableHash } from '../../desktop/main/stable-hash'
import { fields, text } from '../../desktop/shared/read'
import type { AuthData } from '../shared/auth'
import type { AuthSession } from './auth-session'
import { resolveInstallationDeviceUid } from './device-registration-policy'

export interface DeviceIdentityNeeds {
  clock: Clock
  settings: Settings
  authSession: AuthSession
  readAuthData: () => AuthData | null
  version: string
}

/** The name that this installation keeps at the school through every login. */
export function createDeviceIdentity({ clock, settings, authSession, readAuthData, version }: DeviceIdentityNeeds) {
  /** The last device UID, for the next login if the disk is too full to keep it. */
  let lastUid = ''

  /** The login as it is to be used with the server. Its device UID is decided here, and kept in the settings and in the saved login. */
  function prepareStableDesktopDeviceIdentity(authData: AuthData) {
    const scope = authSession.capture(authData)
    const knownUids = fields(settings.getSync('desktopDevice.uid'))
    const ownClass = text(authData.classId) || 'unknown'
    const { deviceUid, migrated, resetDeviceCredentials, legacyDeviceUid } = resolveInstallationDeviceUid({
      authDeviceUid: authData.deviceUid,
      globalDeviceUid: knownUids.stable ?? lastUid,
      classDeviceUid: knownUids[ownClass],
    })
    lastUid = deviceUid
    try {
      settings.setSync('desktopDevice.uid', { ...knownUids, stable: deviceUid, [ownClass]: deviceUid })
      if (migrated) noteMigration(legacyDeviceUid)
    } catch (error) {
      console.warn('[device] the device UID is not on the disk yet:', error)
    }

    const changes = { deviceUid, ...(resetDeviceCredentials && { deviceId: undefined, deviceToken: undefined }) }
    if (resetDeviceCredentials || text(readAuthData()?.deviceUid) !== deviceUid) authSession.patch(scope, changes)
    return { authData: { ...authData, ...changes }, deviceUid, migrated }
  }

  function noteMigration(legacyDeviceUid: string) {
    settings.unsetSync('desktopDevice.registration')
    settings.setSync('desktopDevice.uidMigrationV3', {
      completedAt: clock.now(),
      previousUidHash: shortStableHash(legacyDeviceUid),
      clientVersion: version,
    })
    console.info('[device] legacy device UID migrated to installation-scoped identity')
  }

  return {
    prepareStableDesktopDeviceIdentity,
    /** Makes the next login that of a new device. */
    forgetDevice() {
      lastUid = ''
    },
  }
}

export type DeviceIdentity = ReturnType<typeof createDeviceIdentity>
