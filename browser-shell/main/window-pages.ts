import { existsSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { beginLoad, failLoad, own, pageName } from './contents'
import { windows } from './desk'
import { gone } from './offered'
import { link } from './screen-link'
import type { BrowserWindow } from './windows'

export function load(window: BrowserWindow, address: string): Promise<void> {
  const contents = window.webContents
  const loaded = beginLoad(contents, address)
  const { serial } = contents[own]
  if (address.startsWith('file:') && !existsSync(fileURLToPath(address))) {
    setImmediate(() => {
      if (contents[own].serial === serial && !window[gone]) failLoad(contents, -6, 'ERR_FILE_NOT_FOUND')
    })
  } else showPage(window)
  return loaded
}

function showPage(window: BrowserWindow) {
  const { address, serial } = window.webContents[own]
  if (!address || !link.isConnected()) return
  let shown = address
  if (address.startsWith('file:')) link.files().serveFolderOf(fileURLToPath(address))
  else if (address.startsWith('data:')) shown = link.files().serveDocument(String(window.id), link.files().toWebWithin(textOfData(address)))
  link.tell('load', window.id, pageName(address), shown, serial)
}

function textOfData(address: string): string {
  const comma = address.indexOf(',')
  const text = decodeURIComponent(address.slice(comma + 1))
  return /;base64$/i.test(address.slice(0, comma)) ? Buffer.from(text, 'base64').toString('utf8') : text
}

link.hear('hello', () => {
  for (const window of windows.values()) {
    const contents = window.webContents
    if (contents[own].crashed) link.tell('crash', window.id)
    else {
      contents[own].loading = contents[own].address !== ''
      showPage(window)
    }
  }
})
