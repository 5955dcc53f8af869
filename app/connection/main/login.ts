import { app, screen } from 'electron'
import type { Core } from '../../desktop/main/core'
import type { MainWindowControl } from '../../desktop/main/main-window'
import type { ClientStart } from '../../desktop/main/process'
import { normalWindowBounds } from '../../desktop/main/window-bounds'
import { createCurrentLogin } from './current-login'
import { prepareHttp } from './http'
import { createLoginFlows } from './login-flows'
import { createLoginWindow, loginChannels } from './login-window'
import { createLogout, logoutChannels } from './logout'
import type { Machine } from './machine'
import { ownClassChannels } from './own-class'
import { createRememberedPassPhrase } from './remembered-pass-phrase'
import type { SchoolAccess } from './school-access'

/** Everything about the class's login: how the class logs in, who it is, and how it logs out. */
export function createLogin(
  core: Core,
  {
    start,
    school,
    machine,
    mainWindow,
  }: { start: Pick<ClientStart, 'switches'>; school: SchoolAccess; machine: Machine; mainWindow: MainWindowControl },
) {
  const loginWindow = createLoginWindow({
    ...core,
    bounds: () => normalWindowBounds(screen.getPrimaryDisplay().workArea, 'login'),
    hidden: start.switches.packageCheck,
    quit: () => app.quit(),
    hasMainWindow: () => mainWindow.current() !== null,
    onLoaded: prepareHttp,
  })
  const login = createCurrentLogin({ ...core, ...school, ...loginWindow, isPcKnown: machine.isKnown, mainWindow })
  const flows = createLoginFlows({ ...school, ...login, ...loginWindow })
  const logout = createLogout({ ...school, ...mainWindow, ...loginWindow, ...login })

  const passPhrase = createRememberedPassPhrase({ ...core, ...school })
  loginChannels({ ...core, loginWindow, flows, login, passPhrase })
  logoutChannels({ ...core, ...school, logout })
  ownClassChannels({ ...core, ...school, login })
  return { ...login, ...loginWindow, ...logout, verifyToken: flows.verifyToken, passPhrase }
}

export type Login = ReturnType<typeof createLogin>
