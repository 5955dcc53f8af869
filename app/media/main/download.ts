import { randomUUID } from 'node:crypto'
import { createWriteStream, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import type { IncomingMessage } from 'node:http'
import { join } from 'node:path'
import { Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { Connection } from '../../connection/main/connection'
import { isAccepted, isWebPage } from '../../connection/shared/envelope'
import { type Clock, pause } from '../../desktop/main/clock'
import { syncFile } from '../../desktop/main/files'
import type { DownloadStep } from '../shared/channels'
import type { FileHeaders } from '../shared/file-name'
import { type FilePlace, putInPlace, type ReleasePlace } from './file-place'

const RETRIES = 3
const MOST_REDIRECTS = 10
const REPORT_EVERY_MS = 200
/** A connection that says nothing for so long has gone. */
const SILENCE_MS = 60_000
/** The most bytes of a file whose size the server does not say: one without an end would fill the disk. */
const MOST_BYTES = 2 ** 30
const PARTIAL = /^[\da-f-]{36}\.part$/

export interface Download extends Omit<FilePlace, 'name'> {
  url: string
  /** The file's name, or how it follows from what the server says of the file. */
  name: string | ((headers: FileHeaders) => string)
  report?: (step: DownloadStep) => void
}

/** Resolves with the path of the finished file; rejects with a text for the user when all attempts have failed. */
export type DownloadFile = (download: Download) => Promise<string>

/** With the system's code, where it has one. */
class DownloadFailure extends Error {
  constructor(
    message: string,
    readonly code = '',
  ) {
    super(message)
  }
}

export function createDownloadFile({
  clock,
  openStream,
  platform,
  release,
}: {
  clock: Clock
  openStream: Connection['openStream']
  platform: NodeJS.Platform
  release: ReleasePlace
}): DownloadFile {
  const underWay = new Set<string>()

  /** Removes half files, which a PC keeps that was switched off in the middle of a download. */
  function removeLeftovers(folder: string) {
    try {
      for (const name of readdirSync(folder)) if (PARTIAL.test(name) && !underWay.has(name)) rmSync(join(folder, name))
    } catch (error) {
      console.warn('[download] half a file is still there:', error)
    }
  }

  /** Follows redirects to the reply that holds the file. */
  async function open(address: string, report: NonNullable<Download['report']>): Promise<IncomingMessage> {
    let url = httpAddress(address)
    for (let redirects = 0; ; redirects++) {
      const { status, headers, stream } = await openStream({ url: url.href, silenceMs: SILENCE_MS }).catch((error: Error) => {
        throw new DownloadFailure(`连接错误：${error.message}`)
      })
      if (isAccepted(status)) return stream
      const moved = (status === 301 || status === 302) && headers.location
      if (!moved || redirects === MOST_REDIRECTS) throw new DownloadFailure(`服务器返回错误：${status}`)
      // The school's server means its root by a relative location, not the folder of the address before.
      url = httpAddress(new URL(moved, url.origin).href)
      report({ status: 'redirecting', message: `重定向到 ${url.href}` })
      await pause(clock, 100)
    }
  }

  async function attempt({ url, report = () => {}, name: given, ...place }: Download): Promise<string> {
    const { folder } = place
    report({ status: 'started', message: '开始下载文件' })
    const reply = await open(url, report)
    const name = typeof given === 'string' ? given : given(reply.headers)
    const mayBePage = /\.html?$/i.test(name)
    const totalSize = Number(reply.headers['content-length']) || 0
    report({ status: 'started', totalSize, downloadedSize: 0, percent: 0 })

    let downloadedSize = 0
    let reportedAt = clock.steadyNow()
    const count = new Transform({
      transform(chunk: Buffer, _encoding, done) {
        if (!downloadedSize && !mayBePage && isWebPage(reply.headers['content-type'], chunk)) {
          return done(new Error('收到的是网页，请检查是否要先登录校园网'))
        }
        downloadedSize += chunk.length
        if (clock.steadyNow() - reportedAt > REPORT_EVERY_MS) {
          reportedAt = clock.steadyNow()
          const percent = totalSize ? Math.round((downloadedSize / totalSize) * 100) : 0
          report({ status: 'progress', totalSize, downloadedSize, percent })
        }
        done(!totalSize && downloadedSize > MOST_BYTES ? new Error('文件过大') : null, chunk)
      },
    })
    // The file has another name until it is whole, so that nobody opens or prints half of it.
    const partialName = `${randomUUID()}.part`
    const partial = join(folder, partialName)
    underWay.add(partialName)
    try {
      mkdirSync(folder, { recursive: true })
      removeLeftovers(folder)
      await pipeline(reply, count, createWriteStream(partial, { flags: 'wx' }))
      await syncFile(partial)
      return await putInPlace(partial, { ...place, name }, { release, platform })
    } catch (error) {
      throw new DownloadFailure(reasonOf(error as NodeJS.ErrnoException), (error as NodeJS.ErrnoException).code)
    } finally {
      // Where this fails, the next download removes the file.
      await rm(partial, { force: true }).catch(() => {})
      underWay.delete(partialName)
    }
  }

  return async (download) => {
    for (let retry = 0; ; retry++) {
      try {
        return await attempt(download)
      } catch (error) {
        // A full disk is no broken line: the same bytes would come once more, for nothing.
        if (!(error instanceof DownloadFailure) || error.code === 'ENOSPC' || retry === RETRIES) throw error
        console.warn(`[download] attempt ${retry + 1} of ${RETRIES + 1}:`, error.message)
        await pause(clock, 1000 * (retry + 1))
      }
    }
  }
}

/** Why a download failed, in words for people where they can do something about it. */
function reasonOf({ code = '', path, message }: NodeJS.ErrnoException): string {
  if (code === 'ENOSPC') return '磁盘已满，请清理后再试'
  if (path && ['EPERM', 'EACCES', 'EBUSY'].includes(code)) return '文件正在其他程序中打开，或不能保存到这个位置'
  return `${path ? '写入错误' : '下载错误'}：${message}`
}

function httpAddress(address: string): URL {
  const url = new URL(address)
  if (url.protocol !== 'http:' && url.protocol !== 'https:') throw new TypeError(`不支持的地址 ${url.protocol}`)
  return url
}
