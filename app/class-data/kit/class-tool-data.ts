import type { ClassDataModule } from '../../desktop/shared/class-data-modules'
import { refuse } from '../../desktop/shared/outcome'
import { firstText, text } from '../../desktop/shared/read'
import { ask, listen } from '../../page-kit/channels'
import type { ClassToolReadResult, ReadMode } from '../shared/channels'
import type { ClientClassDataChange } from '../shared/class-data'

type Listener = (change: ClientClassDataChange) => unknown

/** The class whose page this is; `epoch` rises when it changes, and what was asked for before is void. */
let bound = ''
let epoch = 0
const waiting = new Map<string, Promise<ClassToolReadResult>>()
const listeners = new Set<Listener>()
const changed = new Set<ClassDataModule>()
let telling: ReturnType<typeof setTimeout> | undefined

/** How the pages of tools read their class's data: from the main process, which keeps it fresh. */
export const classToolData = {
  /**
   * Answers at once with what this PC knows, and has it brought up to date behind that; `subscribe` tells when it was.
   * Only what is not known yet is waited for, or when `forceRefresh` asks for the newest.
   */
  async read(
    module: ClassDataModule,
    { classId, forceRefresh = false, localOnly = false }: { classId: unknown; forceRefresh?: boolean; localOnly?: boolean },
  ): Promise<ClassToolReadResult> {
    if (forceRefresh) return request(module, classId, 'refresh')
    if (localOnly) return request(module, classId, 'read')
    return knownFirst(
      (mode) => request(module, classId, mode),
      ({ data }) => data !== null && data !== undefined,
    )
  },

  /** Says whose page this is now. */
  bind(classId: unknown): number {
    const next = text(classId)
    if (next !== bound) {
      bound = next
      epoch += 1
      waiting.clear()
      changed.clear()
      clearTimeout(telling)
      telling = undefined
    }
    return epoch
  },

  /** Calls the listener once for all changes that come together. Returns its own undo. */
  subscribe(listener: Listener): () => void {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  },

  /** The selected pupils as they are in the new rows; who is gone is left out. */
  reconcileSelection<Row extends object>(selected: readonly unknown[], rows: readonly Row[]): Row[] {
    const idOf = (pupil: unknown) => firstText(pupil, 'id', 'student_id')
    const known = new Map(rows.map((row) => [idOf(row), row]))
    return selected.map((pupil) => known.get(idOf(pupil))).filter((row): row is Row => row !== undefined)
  },
}

/** Answers with what this PC knows, and has it brought up to date behind that; only what is not known yet is waited for. */
export async function knownFirst<Answer>(read: (mode: ReadMode) => Promise<Answer>, isKnown: (answer: Answer) => boolean): Promise<Answer> {
  const local = await read('read')
  const fresh = read('ensure')
  if (!isKnown(local)) return fresh
  fresh.catch(() => {})
  return local
}

async function request(module: ClassDataModule, classId: unknown, mode: ReadMode): Promise<ClassToolReadResult> {
  const ticket = classToolData.bind(classId)
  if (!bound) refuse('缺少班级认证信息')
  const key = `${module}:${mode}`
  const shared = waiting.get(key)
  if (shared) return shared

  const answer = ask('read-class-tool-data', { module, classId: bound, mode })
    .then((result) => {
      if (ticket !== epoch || text(result.classId) !== bound) refuse('班级已切换')
      return result
    })
    .finally(() => {
      if (waiting.get(key) === answer) waiting.delete(key)
    })
  waiting.set(key, answer)
  return answer
}

function noteChange({ classId, keys }: ClientClassDataChange): void {
  if (!bound || classId !== bound) return
  for (const key of keys) changed.add(key)
  if (changed.size) telling ??= setTimeout(tellListeners)
}

function tellListeners(): void {
  telling = undefined
  const change = { classId: bound, keys: [...changed] }
  changed.clear()
  for (const listener of listeners) {
    Promise.resolve()
      .then(() => listener(change))
      .catch((error) => console.warn('[class-tool-data]', error))
  }
}

listen('client-class-data-updated', noteChange)
listen('own-class', ({ classId }) => void classToolData.bind(classId))
