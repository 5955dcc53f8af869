/*
 * Brings pages onto the screen: `load` begins a load and `showPage` sends the screen an address
 * that it can open, in place of a `file:` or `data:` one. The load's serial goes along and returns
 * with `painted`, so an answer to an earlier load is ignored. While no screen is connected nothing
 * is sent, and `hello` makes up for it.
 */
import { existsSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { allContents, beginLoad, failLoad, own, pageName, type WebContents } from './contents'
import { drawFirstFrame, windows } from './desk'
import { gone } from './offered'
import { link } from './screen-link'

/** How many milliseconds later than usual pages are painted, to play a slow PC. */
const paintsLate = Number(process.env.BROWSER_SHELL_PAINTS_LATE ?? 0)

export function load(contents: WebContents, address: string): Promise<void> {
  const loaded = beginLoad(contents, address)
  const { serial } = contents[own]
  if (address.startsWith('file:') && !existsSync(fileURLToPath(address))) {
    // The failure comes only after the caller has the promise, and is dropped if another load has
    // begun or the contents are gone by then.
    setImmediate(() => {
      if (contents[own].serial === serial && !contents[gone]) failLoad(contents, -6, 'ERR_FILE_NOT_FOUND')
    })
  } else showPage(contents)
  return loaded
}

function showPage({ id, [own]: { address, serial } }: WebContents) {
  if (!address || !link.isConnected()) return
  let shown = address
  if (address.startsWith('file:')) {
    link.files().serveFolderOf(fileURLToPath(address))
    shown = withWebQuery(address)
  } else if (address.startsWith('data:')) shown = link.files().serveDocument(String(id), link.files().toWebWithin(textOfData(address)))
  link.tell('load', id, pageName(address), shown, serial, paintsLate)
}

/** Translates the `file:` addresses in a page's query as well, by which the page is told of files. */
function withWebQuery(address: string): string {
  const shown = new URL(address)
  // Goes through a copy, since `set` changes the parameters during the loop.
  for (const [name, value] of [...shown.searchParams])
    if (value.startsWith('file:')) shown.searchParams.set(name, link.files().toWeb(value))
  return shown.href
}

/**
 * Percent signs are decoded before base64: `data:text/html;base64,SGk%3D` gives `SGk=` and then
 * `Hi`.
 */
function textOfData(address: string): string {
  const comma = address.indexOf(',')
  const text = decodeURIComponent(address.slice(comma + 1))
  return /;base64$/i.test(address.slice(0, comma)) ? Buffer.from(text, 'base64').toString('utf8') : text
}

link.hear('painted', (id, serial) => {
  const window = windows.get(id)
  if (!window || window.webContents[own].serial !== serial) return
  window[own].hasFirstFrame = true
  drawFirstFrame(window)
})

link.hear('hello', () => {
  for (const contents of allContents()) {
    if (contents[own].crashed) link.tell('crash', contents.id)
    else {
      // A page with an address loads anew on this screen, while one without has nothing to wait
      // for.
      contents[own].loading = contents[own].address !== ''
      showPage(contents)
    }
  }
})
