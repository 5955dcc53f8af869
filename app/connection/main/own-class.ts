import { isDeepStrictEqual } from 'node:util'
import type { Channels } from '../../desktop/main/channels'
import type { Announcer } from '../../desktop/main/pushes'
import type { Senders } from '../../desktop/main/senders'
import { firstText } from '../../desktop/shared/read'
import type { AuthData } from '../shared/auth'
import type { OwnClass } from '../shared/own-class-channels'
import type { CurrentLogin } from './current-login'

/** Lets every page know its class, and nothing else of the login. */
export function ownClassChannels({
  channels,
  senders,
  announcer,
  login,
  readAuthData,
}: {
  channels: Channels
  senders: Pick<Senders, 'anyPage'>
  announcer: Announcer
  login: Pick<CurrentLogin, 'on'>
  readAuthData: () => AuthData | null
}): void {
  let told: OwnClass | undefined
  const tell = (auth: AuthData | null) => {
    told = ownClass(auth)
    announcer.pushToEveryWindow('own-class', told)
  }
  channels.answer('get-own-class', senders.anyPage, () => ownClass(readAuthData()))
  login.on('entered', tell)
  login.on('restored', tell)
  // The school may have corrected its name meanwhile.
  login.on('connect', (auth) => {
    if (!isDeepStrictEqual(ownClass(auth), told)) tell(auth)
  })
  login.on('loggedOut', () => tell(null))
}

const ownClass = (auth: AuthData | null): OwnClass => ({
  classId: firstText(auth, 'classId'),
  className: firstText(auth, 'className'),
  schoolName: firstText(auth, 'schoolName'),
  grade: firstText(auth, 'grade', 'gradeName'),
})
