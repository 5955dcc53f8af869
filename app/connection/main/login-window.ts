import type { Rectangle } from 'electron'
import type { Channels } from '../../desktop/main/channels'
import { createFeatureWindow, type OpenPage } from '../../desktop/main/feature-window'
import { fromWindow } from '../../desktop/main/senders'
import { fields, text } from '../../desktop/shared/read'
import type { LoginChoices } from '../shared/login'
import type { CurrentLogin } from './current-login'
import type { LoginFlows } from './login-flows'
import type { RememberedPassPhrase } from './remembered-pass-phrase'

export interface LoginWindowNeeds {
  openPage: OpenPage
  /** Place and size for the primary display now. */
  bounds: () => Rectangle & { minWidth: number; minHeight: number }
  displayName: string
  /** The build's check of the finished package opens the window unseen. */
  hidden: boolean
  hasMainWindow: () => boolean
  quit: () => void
  /** Called when the page has loaded, because a login is likely to follow. */
  onLoaded: () => void
}

export function createLoginWindow(needs: LoginWindowNeeds) {
  const nothingChosen: LoginChoices = { wallpaper: null, courseDisplay: false }
  let staged = nothingChosen

  const window = createFeatureWindow(() => {
    staged = nothingChosen
    const created = needs.openPage({
      page: 'login',
      options: {
        ...needs.bounds(),
        frame: false,
        backgroundColor: '#ffffff',
        title: `${needs.displayName} - 登录`,
        show: !needs.hidden,
      },
      onLoaded: needs.onLoaded,
    })
    // A login opens the main window first, so only leaving the login ends the client.
    created.once('closed', () => {
      if (!needs.hasMainWindow()) needs.quit()
    })
    return created
  })

  return {
    createLoginWindow: () => void window.open(),
    closeLoginWindow: window.close,
    /** For a second start of the client; nothing happens when the window is not there. */
    showLoginWindow() {
      if (window.current()) window.open()
    },
    isActiveLoginSender: fromWindow(window.current),
    stage(choices: Partial<LoginChoices>) {
      staged = { ...staged, ...choices }
    },
    /** Gives the choices to the login that applies them; the next one starts without any. */
    takeLoginChoices(): LoginChoices {
      const taken = staged
      staged = nothingChosen
      return taken
    },
  }
}

export type LoginWindow = ReturnType<typeof createLoginWindow>

/** Hears the login page, and nobody else. */
export function loginChannels({
  channels,
  loginWindow,
  flows,
  login,
  passPhrase,
}: {
  channels: Channels
  loginWindow: LoginWindow
  flows: LoginFlows
  login: Pick<CurrentLogin, 'on'>
  passPhrase: RememberedPassPhrase
}): void {
  const { isActiveLoginSender, stage } = loginWindow
  /**
   * The typed pass phrase, which is kept only once the school has accepted it: a slip of the finger must not replace the one that
   * works.
   */
  let toKeep = ''
  channels.hear('login', isActiveLoginSender, (said, speaker) => {
    const { remembered, remember, token } = fields(said)
    toKeep = remember === true ? text(token) : ''
    return flows.login({ token: remembered === true ? passPhrase.read() : text(token) }, speaker)
  })
  login.on('entered', ({ token }) => {
    if (toKeep && token === toKeep) passPhrase.keep(toKeep)
    toKeep = ''
  })
  channels.hear('generate-qrcode', isActiveLoginSender, flows.generateQrCode)
  channels.hear('check-qrcode-status', isActiveLoginSender, flows.checkQrStatus)
  channels.hear('select-class', isActiveLoginSender, flows.selectClass)
  channels.hear('set-login-wallpaper-preference', isActiveLoginSender, (wallpaper) => {
    if (typeof wallpaper === 'boolean') stage({ wallpaper })
  })
  for (const name of ['set-login-course-display-preference', 'save-course-display-setting'] as const) {
    channels.hear(name, isActiveLoginSender, (courseDisplay) => {
      if (typeof courseDisplay === 'boolean') stage({ courseDisplay })
    })
  }

  channels.answer('has-remembered-pass-phrase', isActiveLoginSender, () => passPhrase.read() !== '')
  channels.hear('remember-pass-phrase', isActiveLoginSender, (said) => (text(said) ? passPhrase.keep(text(said)) : passPhrase.forget()))
}
