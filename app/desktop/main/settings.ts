import { constants, copyFileSync, readFileSync, renameSync } from 'node:fs'
import { isDeepStrictEqual } from 'node:util'
import { isFields } from '../shared/read'
import type { Setting } from '../shared/setting'
import { FIRST_RUN_SETTINGS } from '../shared/settings'
import { fileState, whenFree, writeJson } from './files'

/** The settings store, as features see it: declared values, and dotted paths in one JSON document. */
export interface Settings {
  get<Value>(setting: Setting<Value>): Value
  set<Value>(setting: Setting<Value>, value: Value): void
  /** A copy of the value, undefined where there is none; without a key the whole document. */
  getSync(key?: string): unknown
  hasSync(key: string): boolean
  setSync(key: string, value: unknown): void
  /** Without a key, everything goes. */
  unsetSync(key?: string): void
}

/** What only the start needs: the document as a whole. */
export interface CompactSettings extends Settings {
  file(): string
  setSync(key: string, value: unknown): void
  setSync(document: object): void
}

/** The file under the store, read and written whole. */
export interface SettingsFile {
  path: string
  /** Undefined when there is none. */
  read(): unknown
  write(document: object): void
}

type Document = Record<string, unknown>

/** A document that a power cut or a bad disk has damaged is put aside: the client must start even then. */
export function settingsFile(path: string): SettingsFile {
  return {
    path,
    read() {
      if (!fileState(path)) return undefined
      const content = whenFree(() => readFileSync(path, 'utf8'))
      try {
        const document: unknown = JSON.parse(content)
        if (isFields(document)) return document
      } catch {
        // Put aside below, like any other text that is no document.
      }
      const aside = `${path}.corrupt-${Date.now()}`
      renameSync(path, aside)
      console.error('[settings] the document was damaged; starting with an empty one. The old one is kept in', aside)
      return undefined
    },
    write: (document) => writeJson(path, document),
  }
}

/**
 * Parses the document again only when somebody else changed it, and writes it only when a value really changes.
 * Whoever writes hears of the disk's errors; the store then still holds what the disk holds. Whoever reads gets what was
 * last known: another program may hold the file for a while.
 */
export function createCompactSettings(file: SettingsFile): CompactSettings {
  let snapshot: Document = {}
  let seen: string | undefined
  let readable = true

  function load(): Document {
    if (fileState(file.path) === seen) return snapshot
    const { document, changed } = compactLegacySettings(file.read())
    if (changed) {
      snapshot = document
      backUpOnce(file.path, 'before-compact-v1')
      commit(document)
    } else keep(document)
    return snapshot
  }

  function lastKnown(): Document {
    try {
      load()
      readable = true
    } catch (error) {
      if (readable) console.error('[settings] the document cannot be read; what was last known of it counts:', error)
      readable = false
    }
    return snapshot
  }

  function commit(document: Document) {
    file.write(document)
    keep(document)
  }

  function keep(document: Document) {
    snapshot = document
    seen = fileState(file.path)
  }

  function unsetSync(key?: string) {
    const current = load()
    if (!key) {
      if (Object.keys(current).length) commit({})
      return
    }
    const path = safePath(key)
    if (find(current, path)) commit(without(current, path))
  }

  function getSync(key?: string): unknown {
    const document = lastKnown()
    return copy(key ? find(document, pathOf(key))?.value : document)
  }

  function setSync(...given: [key: string, value: unknown] | [document: object]): void {
    const current = load()
    if (given.length === 1) {
      const { document } = compactLegacySettings(copy(given[0]))
      if (!isDeepStrictEqual(document, current)) commit(document)
      return
    }
    const path = safePath(given[0])
    const value = copy(given[1])
    const existing = find(current, path)
    if (value === undefined) unsetSync(given[0])
    else if (!existing || !isDeepStrictEqual(existing.value, value)) commit(withValue(current, path, value) as Document)
  }

  return {
    file: () => file.path,
    get: ({ key, read }) => read(getSync(key)),
    set: ({ key }, value) => setSync(key, value),
    getSync,
    hasSync: (key) => find(load(), pathOf(key)) !== undefined,
    setSync,
    unsetSync,
  }
}

/**
 * Earlier versions let a numeric id under some containers make a list with a slot for every number below it.
 * Those become objects; lists that are values (students, seats, message ids) stay.
 */
function compactLegacySettings(root: unknown): { document: Document; changed: boolean } {
  let document = isFields(root) ? root : {}
  let changed = false
  const convert = (path: string[], change: (value: unknown) => unknown) => {
    const found = find(document, path)
    if (found) document = withValue(document, path, change(found.value)) as Document
  }
  const toObject = (value: unknown) => {
    if (!Array.isArray(value)) return value
    changed = true
    return keyed(value)
  }
  const toObjects = (value: unknown): unknown => {
    const container = toObject(value)
    if (!isFields(container) || ['registeredAt', 'failureCount', 'deviceToken'].some((field) => field in container)) return container
    return mapValues(container, toObjects)
  }

  convert(['classDataCache'], (caches) => (isFields(caches) ? mapValues(caches, toObject) : caches))
  convert(['realtime', 'broadcastCursor'], toObject)
  convert(['realtime', 'broadcastProcessed'], toObject)
  convert(['localRecurringRuntime', 'v1'], toObject)
  convert(['desktopDevice', 'uid'], toObject)
  convert(['desktopDevice', 'registration'], toObjects)
  return { document, changed }
}

export function initializeV3Defaults(settings: CompactSettings): void {
  const missing = FIRST_RUN_SETTINGS.filter(({ key }) => !settings.hasSync(key)).map(({ key, read }) => [key, read(undefined)])
  // Earlier versions could switch the course card on without anyone choosing it: that is taken back once.
  const consent =
    settings.getSync('courseDisplayConsentVersion') === 1 ? {} : { enableCourseDisplay: false, courseDisplayConsentVersion: 1 }
  const changes = { ...Object.fromEntries(missing), ...consent }
  if (Object.keys(changes).length) settings.setSync({ ...(settings.getSync() as Document), ...changes })
}

/** Keeps the document as it was before a change of this name. */
export function backUpOnce(path: string, change: string) {
  try {
    copyFileSync(path, `${path}.${change}.bak`, constants.COPYFILE_EXCL)
  } catch (error) {
    // On a new PC there is none yet.
    if (!['EEXIST', 'ENOENT'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error
  }
}

/** Copies a value by way of JSON, so that it is now what the next start will read. */
function copy(value: unknown): unknown {
  const text = JSON.stringify(value)
  return text === undefined ? undefined : JSON.parse(text)
}

/** `a.b[2].c` has the parts a, b, 2 and c. */
function pathOf(key: string): string[] {
  return key.replace(/\[(["']?)(.*?)\1\]/g, '.$2').split('.')
}

function safePath(key: string): string[] {
  const path = pathOf(key)
  if (!key || path.some((part) => ['__proto__', 'constructor', 'prototype'].includes(part))) throw new Error('Invalid settings path')
  return path
}

function find(document: Document, path: string[]): { value?: unknown } | undefined {
  let found: { value?: unknown } | undefined = { value: document }
  for (const part of path) {
    if (typeof found?.value !== 'object' || found.value === null) return undefined
    found = Object.getOwnPropertyDescriptor(found.value, part)
  }
  return found
}

/** `container` with a value set deep inside; what the path does not touch is shared with the old one. */
function withValue(container: unknown, [part = '', ...rest]: string[], value: unknown): unknown {
  const next = shallow(container, part)
  next[part] = rest.length ? withValue(next[part], rest, value) : value
  return next
}

function without(container: unknown, [part = '', ...rest]: string[]): Document {
  const next = shallow(container, part)
  if (rest.length) next[part] = without(next[part], rest)
  else delete next[part]
  return next
}

function shallow(container: unknown, part: string): Document {
  if (isFields(container)) return { ...container }
  if (!Array.isArray(container)) return {}
  // A list holds only what follows on its end: an id as index would fill it with millions of empty places.
  return Number(part) <= container.length ? ([...container] as unknown as Document) : keyed(container)
}

function keyed(list: unknown[]): Document {
  return Object.fromEntries(Object.entries(list).filter(([, value]) => value !== null && value !== undefined))
}

function mapValues(container: object, change: (value: unknown) => unknown): Document {
  return Object.fromEntries(Object.entries(container).map(([key, value]) => [key, change(value)]))
}
