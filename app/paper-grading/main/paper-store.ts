import { createHash } from 'node:crypto'
import { readdirSync, statSync } from 'node:fs'
import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { type BackgroundFile, createBackgroundFile } from '../../desktop/main/background-file'
import type { Clock } from '../../desktop/main/clock'
import { readJson, replaceFile, replaceFiles } from '../../desktop/main/files'
import { jsonPieces, parseInTurns } from '../../desktop/main/json-in-turns'
import { inTurns } from '../../desktop/main/turns'
import { Refusal, refuse } from '../../desktop/shared/outcome'
import { fields, isFields, list } from '../../desktop/shared/read'
import type { PaperGradingTask } from '../shared/papers'
import { type PaperSummary, type StoredPaper, summaryOf } from './stored-paper'

// A class's folder holds, beside the photos:
//
//   papers/<id>.json   each paper, written whole at each change
//   papers.json        the index of all papers; made anew from them wherever it is out of date
//   task.json          the question by which papers are graded now

/** How long the index may be out of date. If the client ends meanwhile, the next start only takes longer. */
const INDEX_AFTER_MS = 30_000
/** How many papers are held in memory: those that were read last, such as the one that a page asks for again and again. */
const MOST_HELD = 32

const PHOTO = /^[0-9a-f]{64}\.(png|jpg)$/

export type PaperStore = Awaited<ReturnType<typeof openPaperStore>>

/** The papers of one class, of which there may be thousands. */
export async function openPaperStore({ folder, clock, changed }: { folder: string; clock: Clock; changed: () => void }) {
  const papersFolder = join(folder, 'papers')
  const pathOf = (id: string) => join(papersFolder, `${id}.json`)
  /** The newest first. */
  let summaries: PaperSummary[] = []
  const held = new Map<string, StoredPaper>()
  /** Ids of papers that are being graded. */
  const busy = new Set<string>()
  /** Those among them whose model is busy or out of reach. It is asked again by itself. */
  const delayed = new Set<string>()
  const states = new Map<string, string>()
  let task = readTask(join(folder, 'task.json'))
  let stopWaiting: (() => void) | undefined

  await removeHalves()
  await readAll()
  const index: BackgroundFile = createBackgroundFile(join(folder, 'papers.json'), () =>
    jsonPieces({ papers: summaries.map((summary) => ({ ...summary, state: states.get(summary.id) })) }),
  )

  /** Removes what a power cut has left of files that were being written. */
  async function removeHalves(): Promise<void> {
    for (const each of [folder, papersFolder])
      for (const name of readFolder(each)) if (name.endsWith('.tmp')) await rm(join(each, name), { force: true }).catch(() => {})
  }

  async function readAll(): Promise<void> {
    const known = new Map<string, PaperSummary & { state: string }>()
    for (const entry of list(fields(await readLongJson(join(folder, 'papers.json'))).papers)) {
      const summary = entry as PaperSummary & { state: string }
      known.set(summary.id, summary)
    }
    const files = readFolder(papersFolder).filter((name) => name.endsWith('.json'))
    function* each() {
      for (const name of files) {
        const id = name.slice(0, -'.json'.length)
        const state = stateOf(pathOf(id))
        const summary = known.get(id)
        if (summary?.state === state) {
          const { state: _, ...rest } = summary
          yield { state, summary: rest as PaperSummary }
          continue
        }
        const paper = readJson(pathOf(id))
        if (isStoredPaper(paper)) yield { state, summary: summaryOf(paper) }
        else console.error('[papers] damaged, and left as it is:', pathOf(id))
      }
    }
    const found = await inTurns(each())
    for (const { state, summary } of found) states.set(summary.id, state)
    summaries = found.map(({ summary }) => summary).sort((one, other) => other.order - one.order)
  }

  /** Whether the picture is there already, since the same picture is kept once. */
  const has = (name: string, bytes: Uint8Array) => statSync(join(folder, name), { throwIfNoEntry: false })?.size === bytes.length

  function noteChange(): void {
    stopWaiting ??= clock.after(INDEX_AFTER_MS, () => {
      stopWaiting = undefined
      void index.save()
    })
    changed()
  }

  function hold(paper: StoredPaper): void {
    held.delete(paper.id)
    held.set(paper.id, paper)
    const [oldest] = held.keys()
    if (held.size > MOST_HELD && oldest) held.delete(oldest)
  }

  async function write(paper: StoredPaper, photo?: Uint8Array): Promise<void> {
    const record = [pathOf(paper.id), JSON.stringify(paper)] as const
    await onDisk(replaceFiles(photo ? [[join(folder, paper.photo), photo], record] : [record]))
    states.set(paper.id, stateOf(pathOf(paper.id)))
    hold(paper)
  }

  async function read(id: string): Promise<StoredPaper> {
    const known = held.get(id)
    if (known) {
      hold(known)
      return known
    }
    const paper: unknown = JSON.parse(await readFile(pathOf(id), 'utf8'))
    if (!isStoredPaper(paper)) refuse('这份作业的记录已损坏')
    // A change may have come while it was read.
    const newer = held.get(id)
    if (newer) return newer
    hold(paper)
    return paper
  }

  /** Changes of one paper, or of the task, come one after another. */
  const last = new Map<string, Promise<unknown>>()
  function inOrder<Result>(id: string, work: () => Promise<Result>): Promise<Result> {
    const before = last.get(id) ?? Promise.resolve()
    const done = before.then(work, work)
    last.set(id, done)
    const forget = () => {
      if (last.get(id) === done) last.delete(id)
    }
    done.then(forget, forget)
    return done
  }

  return {
    busy,
    isDelayed: () => delayed.size > 0,
    delay(id: string, isDelayed: boolean): void {
      if (delayed.has(id) === isDelayed) return
      if (isDelayed) delayed.add(id)
      else delayed.delete(id)
      changed()
    },
    all: (): readonly PaperSummary[] => summaries,
    find: (id: string) => summaries.find((summary) => summary.id === id),
    read,
    task: () => task,

    setTask: (next: PaperGradingTask): Promise<void> =>
      inOrder('task', async () => {
        await onDisk(replaceFile(join(folder, 'task.json'), JSON.stringify(next)))
        task = next
        changed()
      }),

    /** Call when the next papers are about something else, unless that is known by now. */
    forgetTask: (id: string): Promise<void> =>
      inOrder('task', async () => {
        if (task?.id !== id) return
        await rm(join(folder, 'task.json'), { force: true })
        task = undefined
        changed()
      }),

    /** Adds a paper, which is listed only once the disk has it and its photo. */
    async add(paper: StoredPaper, photo: Uint8Array): Promise<void> {
      await write(paper, has(paper.photo, photo) ? undefined : photo)
      summaries = [summaryOf(paper), ...summaries]
      noteChange()
    },

    /** Changes a paper: `next` gets it as it is by then, and returns the new one, or nothing to leave it so. */
    change: (id: string, next: (paper: StoredPaper) => StoredPaper | undefined): Promise<StoredPaper> =>
      inOrder(id, async () => {
        const before = await read(id)
        const paper = next(before)
        if (!paper) return before
        await write(paper)
        const summary = summaryOf(paper)
        summaries = summaries.map((each) => (each.id === id ? summary : each))
        noteChange()
        return paper
      }),

    /** Removes papers, and those of their photos that nothing else shows. */
    async remove(ids: ReadonlySet<string>): Promise<void> {
      const gone = summaries.filter(({ id }) => ids.has(id))
      if (!gone.length) return
      for (const { id } of gone) {
        await rm(pathOf(id), { force: true })
        held.delete(id)
        states.delete(id)
      }
      summaries = summaries.filter(({ id }) => !ids.has(id))
      const used = new Set([...summaries.flatMap(({ photos }) => photos), ...(task?.questionPhotos ?? [])])
      for (const name of new Set(gone.flatMap(({ photos }) => photos))) {
        if (!used.has(name) && PHOTO.test(name)) await rm(join(folder, name), { force: true })
      }
      noteChange()
    },

    /** Returns the name of its file, by which it is found again. */
    async addPhoto(photo: Photo): Promise<string> {
      const { name } = namesOf(photo)
      if (!has(name, photo.bytes)) await onDisk(replaceFile(join(folder, name), photo.bytes))
      return name
    },

    /** As a data URL. */
    async photo(name: string): Promise<string> {
      if (!PHOTO.test(name)) refuse('原图索引无效')
      const bytes = await readFile(join(folder, name)).catch(() => refuse('本机没有找到这张原图'))
      return `data:image/${name.endsWith('.png') ? 'png' : 'jpeg'};base64,${bytes.toString('base64')}`
    },

    /** Call at quitting, once nothing changes any more. */
    close(): void {
      if (stopWaiting) {
        stopWaiting()
        void index.save()
      }
      index.close()
    },
  }
}

export interface Photo {
  bytes: Buffer
  type: 'png' | 'jpg'
}

export function namesOf({ bytes, type }: Photo): { name: string; hash: string } {
  const hash = createHash('sha256').update(bytes).digest('hex')
  return { name: `${hash}.${type}`, hash }
}

/** Says that something could not be written to the disk. */
export class NotKept extends Refusal {}

/** Waits until something is written, and refuses in words for people where that fails. */
async function onDisk<Result>(writing: Promise<Result>): Promise<Result> {
  try {
    return await writing
  } catch (error) {
    console.error('[papers] not written:', error)
    const isFull = ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException).code ?? '')
    throw new NotKept(isFull ? '电脑磁盘已满，没有保存成功。请清理磁盘后继续' : '没有保存到本机，请检查磁盘后重试')
  }
}

const isStoredPaper = (value: unknown): value is StoredPaper =>
  isFields(value) &&
  typeof value.id === 'string' &&
  typeof value.photo === 'string' &&
  isFields(value.task) &&
  Array.isArray(value.revisions)

function readTask(path: string): PaperGradingTask | undefined {
  const stored = readJson(path)
  return typeof fields(stored).id === 'string' ? (stored as PaperGradingTask) : undefined
}

async function readLongJson(path: string): Promise<unknown> {
  try {
    return await parseInTurns(await readFile(path))
  } catch {
    return undefined
  }
}

function readFolder(path: string): string[] {
  try {
    return readdirSync(path)
  } catch {
    return []
  }
}

/** A text that changes whenever the file is written. It has to be found quickly, since there are thousands of files. */
function stateOf(path: string): string {
  const found = statSync(path, { throwIfNoEntry: false })
  return found ? `${found.ino} ${found.size} ${found.mtimeMs}` : ''
}
