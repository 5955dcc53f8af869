import { createHash } from 'node:crypto'
import { existsSync, readdirSync } from 'node:fs'
import { mkdir, open, readFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { replaceFile } from '../../desktop/main/files'
import { parseInTurns } from '../../desktop/main/json-in-turns'
import { refuse } from '../../desktop/shared/outcome'
import { fields, isFields } from '../../desktop/shared/read'
import type { StoredPaper } from './stored-paper'

// Earlier versions kept all papers of a class in one file, written whole at each change. Its folder was named by the
// address of the school's server and the school's number, which both may have changed since.

const DOCUMENT = 'records.json'
const MOVED = /^(?:[0-9a-f]{64}\.(?:png|jpg)|collection-session\.json)$/
const AT_ONCE = 8
/** How much of the file is read for the school's numbers. It begins with the question, and the first papers follow. */
const BEGINNING_BYTES = 2 ** 18

export interface Earlier {
  /** Holds a folder for each class. */
  root: string
  /** The class's folder now. */
  folder: string
  /** Every address at which the school may have been. */
  servers: readonly string[]
  schoolId: string
  classId: string
}

const keyOf = (server: string, schoolId: string, classId: string) =>
  createHash('sha256')
    .update(JSON.stringify([server, schoolId, classId]))
    .digest('hex')

/** Brings a class's earlier papers to where they are kept now. When that was cut short, the next call goes on with it. */
export async function takeOverEarlierPapers({ root, folder, servers, schoolId, classId }: Earlier): Promise<void> {
  for (const name of existsSync(root) ? readdirSync(root) : []) {
    const from = join(root, name)
    if (!existsSync(join(from, DOCUMENT))) continue
    const schools = new Set([schoolId, '', ...(await schoolsIn(join(from, DOCUMENT)))])
    const isOwn = from === folder || servers.some((server) => [...schools].some((school) => keyOf(server, school, classId) === name))
    if (isOwn) await takeOver(from, folder)
  }
}

/** The numbers that the school had when these papers were kept. */
async function schoolsIn(path: string): Promise<string[]> {
  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(BEGINNING_BYTES), 0, BEGINNING_BYTES, 0)
    return [...buffer.toString('utf8', 0, bytesRead).matchAll(/"schoolId":"(\d{0,20})"/g)].map(([, school = '']) => school)
  } finally {
    await file.close()
  }
}

async function takeOver(from: string, folder: string): Promise<void> {
  const document = fields(await parseInTurns(await readFile(join(from, DOCUMENT))).catch(() => undefined))
  if (document.version !== 1 || !Array.isArray(document.records)) refuse('本地批改档案损坏，请保留数据后联系管理员')
  console.log('[papers] taking over', document.records.length, 'papers of an earlier version')

  if (from !== folder) {
    await mkdir(folder, { recursive: true })
    // The photos come first, so that no paper names a photo that is not there.
    for (const name of readdirSync(from).filter((name) => MOVED.test(name) && !existsSync(join(folder, name)))) {
      await rename(join(from, name), join(folder, name))
    }
  }
  if (isFields(document.task) && !existsSync(join(folder, 'task.json')))
    await replaceFile(join(folder, 'task.json'), JSON.stringify(document.task))

  const papers = (document.records as StoredPaper[]).filter(({ id }) => /^[0-9a-f-]{36}$/.test(id)).reverse()
  const waiting = papers.map((paper, position) => ({ ...paper, order: Date.parse(paper.createdAt) || position }))
  await Promise.all(
    Array.from({ length: AT_ONCE }, async () => {
      for (let paper = waiting.pop(); paper; paper = waiting.pop()) {
        const path = join(folder, 'papers', `${paper.id}.json`)
        if (!existsSync(path)) await replaceFile(path, JSON.stringify(paper))
      }
    }),
  )
  await rm(join(from, DOCUMENT))
  if (from !== folder) await rm(from, { recursive: true, force: true })
}
