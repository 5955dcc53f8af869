import { basename, join, relative, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { BrowserWindow } from 'electron'
import type { Sender } from './channels'

/** The tests that say which page may speak on a channel. */
export interface Senders {
  /** Frames that show one of these pages, as installed or from a page pack. */
  page(...names: string[]): Sender
  /** Frames that show any page of the client. */
  anyPage: Sender
  isOwnPage(url: string): boolean
}

export function createSenders({
  pageFolders,
}: {
  /** The folders of the pages that may be on the screen: those installed, and each page pack that was in use. */
  pageFolders: () => string[]
}): Senders {
  // `relative` ignores case on Windows, where a page's address may differ in it from the path by which the client was started.
  const shows = (path: string, file: string) => pageFolders().some((folder) => relative(join(folder, file), path) === '')
  const isOwnPage = (url: string) => {
    const path = localPath(url)
    return path.endsWith('.html') && shows(path, basename(path))
  }
  return {
    page:
      (...names) =>
      ({ url }) => {
        const path = localPath(url)
        return names.some((name) => shows(path, `${name}.html`))
      },
    anyPage: ({ url }) => isOwnPage(url),
    isOwnPage,
  }
}

/** The page of one live window, frames inside it included. */
export function fromWindow(window: () => BrowserWindow | null | undefined): Sender {
  return ({ contents }) => {
    const found = window()
    return !!found && !found.isDestroyed() && found.webContents === contents
  }
}

/** Only the top frame of one live window. */
export function fromTopFrame(window: () => BrowserWindow | null | undefined): Sender {
  const sameWindow = fromWindow(window)
  return (speaker) => speaker.isTopFrame && sameWindow(speaker)
}

/** The file behind a page's address, without query and fragment; empty for anything but a local file. */
export function localPath(url: string): string {
  try {
    const address = new URL(url)
    if (address.protocol !== 'file:') return ''
    address.search = ''
    address.hash = ''
    return resolve(fileURLToPath(address))
  } catch {
    return ''
  }
}
