import { join } from 'node:path'
import type { ClassData } from '../../class-data/main'
import type { Connection } from '../../connection/main/connection'
import { type BackgroundFile, createBackgroundFile } from '../../desktop/main/background-file'
import { createClassFiles, readMovedJson } from '../../desktop/main/class-files'
import type { Core } from '../../desktop/main/core'
import { jsonPieces } from '../../desktop/main/json-in-turns'
import { chinaDate } from '../../desktop/shared/china-time'
import { fields, list, number, rows, text } from '../../desktop/shared/read'
import {
  type HomeworkContext,
  isOf,
  type MissingHomework,
  type MissingHomeworkStatus,
  readMissingHomework,
} from '../shared/missing-homework'

const KEPT_DAYS = 365
const DAY_MS = 86_400_000

interface History {
  classId: string
  /** By their keys; what was registered last comes last. */
  records: Map<string, MissingHomework>
  lastSyncedAt: number
  file: BackgroundFile
}

export type HomeworkMissingHistory = ReturnType<typeof createHomeworkMissingHistoryStore>

/**
 * What this PC remembers of missing homework: a year of it for each class, to look things up in, and all there is while the
 * school cannot be reached. It always speaks of the class that is logged in.
 */
export function createHomeworkMissingHistoryStore({
  userData,
  settings,
  connection,
  classData,
}: Pick<Core, 'userData' | 'settings'> & {
  connection: Pick<Connection, 'classId' | 'storageKey' | 'schoolTime' | 'isSchoolTimeKnown'>
  classData: Pick<ClassData, 'read'>
}) {
  const now = connection.schoolTime
  const { own, close } = createClassFiles({ folder: join(userData, 'missing-homework'), connection, open })

  function open(path: string, classId: string, key: string): History {
    const stored = fields(readMovedJson(path, settings, `v2.homeworkMissingHistory.${key}`))
    const isOwn = text(stored.classId) === classId
    const history: History = {
      classId,
      records: new Map(),
      lastSyncedAt: (isOwn && number(stored.lastSyncedAt)) || 0,
      file: createBackgroundFile(path, () => {
        const { lastSyncedAt, records } = history
        return jsonPieces({ classId, lastSyncedAt, records: [...records.values()] })
      }),
    }
    for (const record of read(history, isOwn ? list(stored.records) : [])) put(history, record)
    fillGaps(history, read(history, rows(classData.read('studentHomework').data)))
    forgetOld(history)
    return history
  }

  /** Adds records that only the class's data have. These may be older than what is known here, and so change none of it. */
  function fillGaps(history: History, owed: readonly MissingHomework[]): void {
    if (!owed.length) return
    const known = new Set([...history.records.values()].flatMap((record) => [keyOf(record), pupilKeyOf(record)]))
    for (const record of owed) {
      if (!known.has(keyOf(record)) && !known.has(pupilKeyOf(record))) put(history, { ...record, status: 'overdue' })
    }
  }

  const read = ({ classId }: History, found: readonly unknown[]) => found.flatMap((row) => readMissingHomework(row, classId, now()) ?? [])

  function save(history: History): void {
    forgetOld(history)
    void history.file.save()
  }

  /** Forgets records after a year, but never by this PC's own clock: one that is a year ahead for a moment would empty the history. */
  function forgetOld({ records }: History): void {
    if (!connection.isSchoolTimeKnown()) return
    const oldest = chinaDate(now() - KEPT_DAYS * DAY_MS)
    for (const [key, { due_date }] of records) if (due_date < oldest) records.delete(key)
  }

  function setStatus(record: MissingHomework, status: MissingHomeworkStatus, resolved_remotely?: true): MissingHomework {
    const { resolved_remotely: _before, ...rest } = record
    return { ...rest, status, updated_at: now(), ...(resolved_remotely && { resolved_remotely }) }
  }

  return {
    /** Takes in all that the class owes the school now. Homework that is not owed any more was made up for. */
    syncOverdueSnapshot(found: readonly unknown[]): void {
      const history = own()
      if (!history) return
      const owed = read(history, found).map(({ resolved_remotely: _no, ...record }): MissingHomework => ({ ...record, status: 'overdue' }))
      const ids = new Set(owed.map(({ id }) => id))
      for (const record of owed) put(history, record)
      for (const [key, record] of history.records) {
        const isOver = record.status === 'overdue' && record.id && !ids.has(record.id)
        if (isOver) history.records.set(key, setStatus(record, 'submitted', true))
      }
      history.lastSyncedAt = now()
      save(history)
    },

    /** Call when the school has taken a new record. */
    recordSubmitted(body: object, id: string): void {
      const history = own()
      const [record] = history ? read(history, [{ ...body, id }]) : []
      if (!history || !record) return
      put(history, record)
      save(history)
    },

    /** Call when the school has changed a record. */
    updateStatus(id: string, status: MissingHomeworkStatus): void {
      const history = own()
      const key = `id:${id}`
      const record = history?.records.get(key)
      if (!history || !record) return
      history.records.set(key, setStatus(record, status))
      save(history)
    },

    /** Takes in all that the school has of one day and subject. */
    reconcileContext(context: HomeworkContext, found: readonly MissingHomework[]): void {
      const history = own()
      if (!history) return
      const ids = new Set(found.map(({ id }) => id))
      for (const record of found) put(history, record)
      for (const [key, record] of history.records) {
        const isGone = isOf(record, context) && record.id && record.status !== 'deleted' && !ids.has(record.id)
        if (isGone) history.records.set(key, setStatus(record, 'deleted'))
      }
      history.lastSyncedAt = now()
      save(history)
    },

    /** All records but the deleted ones. */
    records: (): MissingHomework[] => [...(own()?.records.values() ?? [])].filter(({ status }) => status !== 'deleted'),

    close,
  }
}

const pupilKeyOf = ({ student_id, due_date, subject }: MissingHomework) => JSON.stringify([student_id, due_date, subject])
const keyOf = (record: MissingHomework) => (record.id ? `id:${record.id}` : pupilKeyOf(record))

/** Puts a record in the place of what was known of it, also from before the school gave it an id. */
function put({ records }: History, record: MissingHomework): void {
  const known = records.get(keyOf(record)) ?? records.get(pupilKeyOf(record))
  records.delete(keyOf(record))
  records.delete(pupilKeyOf(record))
  records.set(keyOf(record), { ...record, student_name: record.student_name || known?.student_name || '' })
}
