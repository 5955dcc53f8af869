import type { App, Session, Shell } from 'electron'

/**
 * Keeps every window on the client's own pages, since they are given its channels and the class's login.
 * Links to the web open in the system's browser. The channels' bridge does the same for frames inside a page.
 */
export function guardNavigation({
  app,
  shell,
  isOwnPage,
  isLocked,
}: {
  app: Pick<App, 'on'>
  shell: Pick<Shell, 'openExternal'>
  isOwnPage: (url: string) => boolean
  /** While the PC is locked, messages can be read above the lock, but their links lead nowhere. */
  isLocked: () => boolean
}): void {
  function openOutside(url: string) {
    if (isLocked()) return
    if (/^https?:/i.test(url)) shell.openExternal(url).catch((error) => console.error(`[windows] ${url} did not open:`, error))
  }

  app.on('web-contents-created', (_event, contents) => {
    contents.setWindowOpenHandler(({ url }) => {
      openOutside(url)
      return { action: 'deny' }
    })
    contents.on('will-navigate', (event, url) => {
      if (isOwnPage(url)) return
      event.preventDefault()
      openOutside(url)
    })
  })
}

/** Refuses downloads while the PC is locked: the browser's dialog for them shows all folders of the PC. */
export const guardDownloads = (session: Pick<Session, 'on'>, isLocked: () => boolean): void =>
  void session.on('will-download', (event) => {
    if (isLocked()) event.preventDefault()
  })
