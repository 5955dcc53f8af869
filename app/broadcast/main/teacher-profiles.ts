import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Connection } from '../../connection/main/connection'
import { isAccepted } from '../../connection/shared/envelope'
import type { Core } from '../../desktop/main/core'
import { readJson, writeJson, writeWhole } from '../../desktop/main/files'
import { fields, firstNonZero, firstText, text } from '../../desktop/shared/read'
import type { BroadcastMessage } from '../shared/broadcast-message'

/** A teacher as this PC knows them. Unknown texts are empty. */
export interface TeacherProfileCacheEntry {
  teacherId: string
  name: string
  /** The picture's address on the server, and its version. */
  avatar: string
  avatarVersion: string
  /** The copy of that picture on this PC. */
  localAvatarPath: string
  updatedAt: string
}

const AVATAR_TIMEOUT_MS = 15_000
const AVATAR_MAX_BYTES = 10 * 2 ** 20

export interface TeacherProfilesNeeds extends Pick<Core, 'clock' | 'userData'> {
  connection: Pick<Connection, 'http' | 'server' | 'readAuthData' | 'persistAuthPatch'>
}

/** Names and pictures of teachers, kept so that a message shows who speaks even when it does not say so itself. */
export function createTeacherProfiles({ clock, userData, connection }: TeacherProfilesNeeds) {
  const { http, server, readAuthData, persistAuthPatch } = connection
  const teacherProfileCachePath = join(userData, 'teacher-profiles.json')
  const teacherAvatarCacheDir = join(userData, 'teacher-avatars')
  const profiles = new Map(Object.entries(fields(readJson(teacherProfileCachePath))).map(([id, stored]) => [id, entryOf(id, stored)]))
  removeOldAvatars(teacherAvatarCacheDir, profiles)

  function save(entry: TeacherProfileCacheEntry) {
    // Most messages tell nothing new, and each waits for this on its way to the screen.
    if (JSON.stringify(profiles.get(entry.teacherId)) === JSON.stringify(entry)) return
    profiles.set(entry.teacherId, { ...entry, updatedAt: new Date(clock.now()).toISOString() })
    try {
      writeJson(teacherProfileCachePath, Object.fromEntries(profiles))
    } catch (error) {
      console.error('[teacher-profile] write cache failed:', error)
    }
  }

  /** Keeps what a record tells of its teacher, and fetches the picture in the background. */
  function rememberTeacherProfile(record: unknown): void {
    const teacherId = getTeacherProfileId(record)
    if (!teacherId) return
    const known = profiles.get(teacherId) ?? entryOf(teacherId, {})
    const version = firstText(record, 'senderAvatarVersion', 'teacherAvatarVersion', 'avatarVersion')
    const given = server.resolveServerUrl(firstText(record, 'senderAvatar', 'teacherAvatar', 'avatar'))
    const avatar = given || known.avatar
    const avatarVersion = version || known.avatarVersion
    const isSamePicture = avatar === known.avatar && avatarVersion === known.avatarVersion
    const localAvatarPath = isSamePicture ? known.localAvatarPath : ''
    const name = firstText(record, 'sender', 'teacherName', 'name') || known.name
    save({ ...known, name, avatar, avatarVersion, localAvatarPath })

    // Only its version tells that a picture is still the same.
    if (!given || (version && localAvatarPath && existsSync(localAvatarPath))) return
    cacheTeacherAvatarFile(teacherId, given, version).catch((error) => console.warn('[teacher-profile] avatar download failed:', error))
  }

  async function cacheTeacherAvatarFile(teacherId: string, avatar: string, givenVersion: string): Promise<void> {
    const { status, headers, body } = await http({ url: avatar, read: 'bytes', timeoutMs: AVATAR_TIMEOUT_MS, maxBytes: AVATAR_MAX_BYTES })
    const type = headers['content-type'] ?? ''
    // The log-in page of a school's network answers for any address.
    if (!isAccepted(status) || !/^$|^image\/|octet-stream/i.test(type)) throw new Error(`no picture: ${status} ${type}`)
    const known = profiles.get(teacherId)
    const isOutdated = known?.avatar !== avatar || (givenVersion && known.avatarVersion !== givenVersion)
    if (!known || isOutdated) return
    // Without a version every message fetches the picture, which would be one more file each time.
    const picture = body as Uint8Array
    if (!givenVersion && existsSync(known.localAvatarPath) && readFileSync(known.localAvatarPath).equals(picture)) return

    const avatarVersion = givenVersion || String(clock.now())
    const name = `${fileWord(teacherId)}-${fileWord(avatarVersion) || clock.now()}.${/png|webp|gif/i.exec(type)?.[0].toLowerCase() ?? 'jpg'}`
    const localAvatarPath = join(teacherAvatarCacheDir, name)
    writeWhole(localAvatarPath, picture)
    save({ ...known, avatarVersion, localAvatarPath })
  }

  /** The best picture for a message without one. */
  function getSavedTeacherAvatar(message: BroadcastMessage): string {
    const teacherId = getTeacherProfileId(message)
    const known = profiles.get(teacherId)
    if (known?.localAvatarPath && existsSync(known.localAvatarPath)) return pathToFileURL(known.localAvatarPath).href
    const login = readAuthData()
    const loginTeacher = getTeacherProfileId(login)
    if (login && (!teacherId || !loginTeacher || teacherId === loginTeacher)) return server.resolveServerUrl(text(login.teacherAvatar))
    return known?.avatar ?? ''
  }

  return {
    rememberTeacherProfile,

    /** The school says that a teacher has a new name or picture; the class's login may carry the old one. */
    async applyTeacherProfileUpdate(frame: unknown): Promise<void> {
      const teacherId = firstText(frame, 'teacherId', 'senderAccountId', 'accountId')
      if (!teacherId) return
      const changes = {
        teacherName: firstText(frame, 'teacherName', 'sender', 'name'),
        teacherAvatar: firstText(frame, 'teacherAvatar', 'senderAvatar', 'avatar'),
        teacherAvatarVersion: firstText(frame, 'teacherAvatarVersion', 'senderAvatarVersion', 'avatarVersion'),
      }
      rememberTeacherProfile({ teacherId, ...changes })
      if (getTeacherProfileId(readAuthData()) !== teacherId) return
      await persistAuthPatch(Object.fromEntries(Object.entries(changes).filter(([, value]) => value)))
    },

    /** Adds the name and the picture that a teacher's message lacks, and remembers those that it brings. */
    enrichTeacherDisplayData(message: BroadcastMessage): BroadcastMessage {
      if (message.senderRole !== 'teacher') return message
      const sender = message.sender || profiles.get(getTeacherProfileId(message))?.name || ''
      if (!message.senderAvatar) return { ...message, sender, senderAvatar: getSavedTeacherAvatar(message) }
      if (!message.senderAvatar.startsWith('file:')) rememberTeacherProfile(message)
      return { ...message, sender }
    },
  }
}

/** The account that a message, a login or a profile belongs to. */
function getTeacherProfileId(record: unknown): string {
  return firstNonZero(record, 'senderAccountId', 'sender_account_id', 'teacherId', 'teacher_id', 'accountId', 'account_id', 'id')
}

const entryOf = (teacherId: string, stored: unknown): TeacherProfileCacheEntry => ({
  teacherId,
  name: firstText(stored, 'name'),
  avatar: firstText(stored, 'avatar'),
  avatarVersion: firstText(stored, 'avatarVersion'),
  localAvatarPath: firstText(stored, 'localAvatarPath'),
  updatedAt: firstText(stored, 'updatedAt'),
})

const fileWord = (value: string) => value.replace(/[^\w-]/g, '')

/** Each new picture is a new file. Older ones go at a start: no open window shows them then. */
function removeOldAvatars(folder: string, profiles: ReadonlyMap<string, TeacherProfileCacheEntry>) {
  const used = new Set([...profiles.values()].map(({ localAvatarPath }) => localAvatarPath))
  try {
    for (const name of existsSync(folder) ? readdirSync(folder) : []) {
      if (!used.has(join(folder, name))) rmSync(join(folder, name), { force: true })
    }
  } catch (error) {
    console.warn('[teacher-profile] old pictures not removed:', error)
  }
}
