import type { App, Shell } from 'electron'

/**
 * Keeps every window on the client's own pages, since they are given its channels and the class's login.
 * Links to the web open in the system's browser. The channels' bridge does the same for frames inside a page.
 */
export function guardNavigation({
  app,
  shell,
  isOwnPage,
}: {
  app: Pick<App, 'on'>
  shell: Pick<Shell, 'openExternal'>
  isOwnPage: (url: string) => boolean
}): void {
  function openOutside(url: string) {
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
