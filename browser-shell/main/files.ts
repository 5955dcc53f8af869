import { createReadStream, readFileSync, statSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { dirname, extname, isAbsolute, join, relative } from 'node:path'
import { pipeline, type Readable } from 'node:stream'
import { fileURLToPath } from 'node:url'

const types: Record<string, string> = {
  html: 'text/html; charset=utf-8',
  js: 'text/javascript; charset=utf-8',
  css: 'text/css; charset=utf-8',
  json: 'application/json; charset=utf-8',
  txt: 'text/plain; charset=utf-8',
  svg: 'image/svg+xml',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  bmp: 'image/bmp',
  ico: 'image/x-icon',
  mp3: 'audio/mpeg',
  wav: 'audio/wav',
  ogg: 'audio/ogg',
  m4a: 'audio/mp4',
  mp4: 'video/mp4',
  webm: 'video/webm',
  pdf: 'application/pdf',
  woff2: 'font/woff2',
  wasm: 'application/wasm',
}

export const typeOf = (path: string) => types[extname(path).slice(1).toLowerCase()] ?? 'application/octet-stream'

/**
 * Local files under web addresses. The main process and its pages speak of `file:` addresses, the browser only sees
 * addresses of the screen's own origin. A file is served when the main process has named its address to a page.
 */
export function createFiles(bootScript: string) {
  const folders = new Set<string>()
  const handedOut = new Set<string>()
  const written = new Map<string, string>()
  let origin = ''

  const isServed = (path: string) => handedOut.has(path) || [...folders].some((folder) => isInside(folder, path))

  function toWeb(text: string): string {
    if (!text.startsWith('file:///')) return text
    const path = pathOf(text)
    if (path === null) return text
    handedOut.add(path)
    return `${origin}/files${text.slice('file://'.length)}`
  }

  return {
    setOrigin(its: string) {
      origin = its
    },
    webStart: () => `${origin}/files/`,
    toWeb,
    /** Replaces the addresses that stand quoted inside a script or a document. */
    toWebWithin: (code: string) => code.replace(/(["'])(file:\/\/\/.*?)\1/g, (_all, quote, address) => quote + toWeb(address) + quote),
    toFile: (text: string) => (text.startsWith(`${origin}/files/`) ? `file://${text.slice(`${origin}/files`.length)}` : text),
    /** A page may use whatever lies beside it, and the pictures that came with it. */
    serveFolderOf(path: string) {
      folders.add(dirname(path)).add(join(dirname(path), '../assets'))
    },
    serveFolder(path: string) {
      folders.add(path)
    },
    /** A document that is no file, such as that of a `data:` address. */
    serveDocument(name: string, html: string) {
      written.set(name, html)
      return `${origin}/documents/${name}`
    },
    forgetDocument: (name: string) => void written.delete(name),

    answer(request: IncomingMessage, response: ServerResponse, address: URL) {
      const document = address.pathname.startsWith('/documents/') && written.get(address.pathname.slice('/documents/'.length))
      if (document) return sendPage(response, document)
      const path = address.pathname.startsWith('/files/') ? pathOf(`file://${address.pathname.slice('/files'.length)}`) : null
      if (path === null || !isServed(path)) return refuse(response, 403)
      const type = typeOf(path)
      if (type === types.html) {
        try {
          return sendPage(response, withVersions(readFileSync(path, 'utf8'), dirname(path)))
        } catch {
          return refuse(response, 404)
        }
      }
      sendFile(request, response, path, type)
    },
  }

  function sendPage(response: ServerResponse, html: string) {
    response.writeHead(200, { 'content-type': types.html, 'cache-control': 'no-store' })
    response.end(withBoot(html, bootScript))
  }
}

/** Most windows open often: the browser keeps their scripts and styles until these change. */
const withVersions = (html: string, folder: string) =>
  html.replace(/(<(?:script|link)\s[^>]*(?:src|href)=")([\w-]+\.(?:js|css))"/g, (all, before, name) => {
    const found = statSync(join(folder, name), { throwIfNoEntry: false })
    return found ? `${before}${name}?version=${found.mtimeMs}"` : all
  })

/**
 * The boot script comes before everything else of the page, its content policy included. Scripts that the main process
 * runs in a page are not bound by that policy, so it gets the one word that lets them be evaluated.
 */
function withBoot(html: string, bootScript: string): string {
  const opened = html.replace(/<meta[^>]+content-security-policy[^>]*>/gi, allowEvaluation)
  const start = /<head(?:\s[^>]*)?>/i.exec(opened) ?? /<!doctype[^>]*>/i.exec(opened)
  const at = start ? start.index + start[0].length : 0
  return `${opened.slice(0, at)}<script>${bootScript}</script>${opened.slice(at)}`
}

function allowEvaluation(policy: string): string {
  if (/script-src /i.test(policy)) return policy.replace(/script-src /i, "script-src 'unsafe-eval' ")
  return policy.replace(/default-src ([^;"]*)/i, (all, sources) => `${all}; script-src 'unsafe-eval' ${sources.replace("'none'", '')}`)
}

function sendFile(request: IncomingMessage, response: ServerResponse, path: string, type: string) {
  let size: number
  try {
    const found = statSync(path)
    if (!found.isFile()) return refuse(response, 404)
    size = found.size
  } catch {
    return refuse(response, 404)
  }
  const isVersion = /\?version=/.test(request.url ?? '')
  const headers = {
    'content-type': type,
    'cache-control': isVersion ? 'max-age=31536000, immutable' : 'no-cache',
    'accept-ranges': 'bytes',
  }
  const range = /^bytes=(\d*)-(\d*)$/.exec(request.headers.range ?? '')
  if (!range || size === 0) {
    response.writeHead(200, { ...headers, 'content-length': size })
    // What belongs to a page is small, and a stream would let it wait for several turns.
    if (size < 2 ** 20) response.end(readFileSync(path))
    else pour(createReadStream(path), response)
    return
  }
  // Sound and film are fetched in parts, the end first ("-500").
  const start = range[1] ? Number(range[1]) : Math.max(0, size - Number(range[2]))
  const end = range[1] && range[2] ? Math.min(Number(range[2]), size - 1) : size - 1
  if (start > end) return refuse(response, 416)
  response.writeHead(206, { ...headers, 'content-length': end - start + 1, 'content-range': `bytes ${start}-${end}/${size}` })
  pour(createReadStream(path, { start, end }), response)
}

/** Closes the file too when the page has stopped listening, as it does at every leap within a film. */
const pour = (file: Readable, response: ServerResponse) => pipeline(file, response, () => {})

export function refuse(response: ServerResponse, status: number) {
  response.writeHead(status, { 'content-type': 'text/plain' }).end()
}

function pathOf(address: string): string | null {
  try {
    const url = new URL(address)
    url.search = ''
    url.hash = ''
    return fileURLToPath(url)
  } catch {
    return null
  }
}

function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path)
  return way !== '' && !way.startsWith('..') && !isAbsolute(way)
}
