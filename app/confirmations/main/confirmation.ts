import type { BrowserWindow, BrowserWindowConstructorOptions } from 'electron'
import type { Connection } from '../../connection/main/connection'
import type { SchoolAnswer } from '../../connection/shared/school-answer'
import type { ConfirmationKind, ConfirmationWindowLayout } from '../../desktop/main/confirmation-layout'
import type { Core } from '../../desktop/main/core'
import { fromTopFrame } from '../../desktop/main/senders'
import { chinaDate } from '../../desktop/shared/china-time'
import { type Fields, fields, isFields, list, text } from '../../desktop/shared/read'
import type { ConfirmationTask, DueSession, KeptConfirmations, PendingCommit } from '../shared/confirmation'
import { type ClassRecord, createClassRecords } from './class-records'
import { refuse, told } from './refusal'

export const TICK_MS = 1000
const RETRY_MS = 30_000
const FLUSH_MS = 60_000
/** A page that has not drawn anything by then will not come any more. */
const LONGEST_START_MS = 30_000
const MOST_PENDING = 60
const KEPT_MS = 30 * 86_400_000

/** What one kind of confirmation has of its own. */
export interface ConfirmationRules<
  Session extends string,
  Config,
  Task extends ConfirmationTask<Session>,
  Commit,
  More,
  Kept = KeptConfirmations<Config, Task, Commit> & More,
> {
  kind: ConfirmationKind
  /** The popup's page, and its bridge. */
  page: string
  words: {
    /** A real one is up, or one is on its way. */
    busy: string
    notShown: string
    /** To a page that has no business here. */
    foreign: string
    full: string
    /** The school's server does not know these requests yet. */
    unreleased: string
    unread: string
  }
  /** A plan as it may be kept. Throws, in words for people, when it cannot be followed. */
  normalizeConfig(raw: unknown): Config
  /** What else is kept of a class, from whatever is stored. */
  readMore(stored: Fields): More
  due(config: Config, at: number): DueSession<Session>[]
  /** Brings a session's popup up. */
  open(session: Session, preview?: boolean): Promise<void>
  /** What 设置中心 shows of all this. */
  overview(kept: Kept): object
  /** What is wrong with the school's answer for a session; empty when nothing is. */
  check(context: Fields, asked: { classId: string; session: Session; date: string }): string
  /** The day that a context speaks of. */
  dateOf(context: Fields): unknown
  /** What a preview shows when the school tells nothing. */
  previewContext(asked: { classId: string; session: Session; date: string }): Promise<Fields | undefined>
  /** The school's refusal, where it means something else than it says. */
  explain?(refusal: SchoolAnswer, session: Session): string | undefined
  send(commit: Commit): Promise<SchoolAnswer>
  windowOptions(task: Task): BrowserWindowConstructorOptions
  /** People cannot close the popup yet. */
  holds?(popup: Popup<Task, Kept>): boolean
  /** The popup's page can be seen, for the first time or again. */
  shown(popup: Popup<Task, Kept>): void
  /** While it can be seen. */
  everySecond(popup: Popup<Task, Kept>): void
  /** As a stored task comes back. */
  restore(task: Task): Task
  /** A task of an earlier day that nobody has answered. */
  missed?(kept: Kept, task: Task): void
  openingFailed?(kept: Kept, due: DueSession<Session>, message: string): void
}

/** The one popup of a kind, with what it asks. */
export interface Popup<Task, Kept> {
  task: Task
  record: ClassRecord<Kept>
  window: BrowserWindow
  isShown: boolean
  /** Its outcome is being stored. */
  isSubmitting: boolean
  /** Its outcome is stored, or the preview is over. */
  isDone: boolean
}

/**
 * Asks the class something at its times and brings the answers to the school, sooner or later, once each. What is due,
 * what the popup shows and what an answer means is the business of whoever gives the rules.
 */
export function createConfirmation<
  Session extends string,
  Config extends { plans: Readonly<Record<Session, { enabled: boolean }>> },
  Task extends ConfirmationTask<Session>,
  Commit extends { id: string },
  More extends object,
>(
  { clock, channels, openPage, senders, stage, isQuiting, userData, settings }: Core,
  { connection, layout }: { connection: Connection; layout: ConfirmationWindowLayout },
  rules: ConfirmationRules<Session, Config, Task, Commit, More>,
) {
  type Kept = KeptConfirmations<Config, Task, Commit> & More
  type OwnRecord = ClassRecord<Kept>
  type OwnPopup = Popup<Task, Kept>

  const { kind, words } = rules
  const records = createClassRecords<Kept>({ userData, settings }, { connection, name: kind, read: readKept })
  let popup: OwnPopup | undefined
  let isOpening = false
  let flushedAt = Number.NEGATIVE_INFINITY
  let flushing: Promise<void> | undefined
  const attempts = new Map<string, number>()

  /** Clocks are set back and forth: what lies in the future is long ago too. */
  const isOver = (ms: number, since = Number.NEGATIVE_INFINITY) => Math.abs(clock.now() - since) >= ms
  const today = () => chinaDate(clock.now())

  function readKept(stored: Fields): Kept {
    return {
      config: readConfig(stored.config),
      pending: list(stored.pending).filter((each): each is PendingCommit<Commit> => text(fields(fields(each).payload).id) !== ''),
      fired: { ...(fields(stored.fired) as Record<string, number>) },
      active: isFields(stored.active) && text(stored.active.id) ? (stored.active as unknown as Task) : null,
      lastResult: isFields(stored.lastResult) ? stored.lastResult : null,
      lastDiscard: (stored.lastDiscard as Kept['lastDiscard']) ?? null,
      contexts: { ...(fields(stored.contexts) as Record<string, Fields>) },
      ...rules.readMore(stored),
    }
  }

  function readConfig(stored: unknown): Config {
    try {
      return rules.normalizeConfig(stored ?? {})
    } catch (error) {
      console.error(`[${kind}] the stored plans cannot be followed:`, error)
      return rules.normalizeConfig({})
    }
  }

  const ownRecord = (): OwnRecord => records.own() ?? refuse('请先登录班级')
  const ensureOwn = (record: OwnRecord) => void (records.own() === record || refuse('班级已切换'))
  /** The popup, unless it is another class's by now. */
  const current = () => (popup && records.own() === popup.record ? popup : undefined)
  const isUnfinished = (asked: OwnPopup | undefined) => asked !== undefined && !asked.task.preview && !asked.isDone
  const isUp = ({ window }: OwnPopup) => !window.isDestroyed() && window.isVisible() && !window.isMinimized()

  // The popup

  /** Keeps a task for the next start, as it is now. One that nobody has seen opens anew instead. */
  function keep({ task, record, isShown, isDone }: OwnPopup): void {
    if (task.preview || !task.session || !isShown || isDone) return
    record.kept.active = task
    void record.file.save()
  }

  function close(): void {
    const closed = popup
    popup = undefined
    if (closed && !closed.window.isDestroyed()) closed.window.destroy()
  }

  /** The popup goes, and comes back later. */
  function putAway(): void {
    if (popup) keep(popup)
    close()
  }

  function show(window: BrowserWindow): void {
    if (window.isMinimized()) window.restore()
    layout.show(window)
    window.focus()
  }

  function bringUp(task: Task, record: OwnRecord): void {
    const window = openPage({
      page: rules.page,
      bridge: rules.page,
      options: {
        show: false,
        frame: false,
        alwaysOnTop: true,
        webPreferences: { backgroundThrottling: false },
        ...rules.windowOptions(task),
      },
    })
    const opened: OwnPopup = { task, record, window, isShown: false, isSubmitting: false, isDone: false }
    popup = opened
    layout.register(kind, window)
    window.on('close', (event) => {
      if (popup === opened && !isQuiting() && rules.holds?.(opened)) event.preventDefault()
    })
    window.once('closed', () => popup === opened && putAway())
    clock.after(LONGEST_START_MS, () => {
      if (popup !== opened || opened.isShown) return
      console.error(`[${kind}] the popup's page has not come; it is tried again`)
      close()
    })
  }

  /**
   * Opens the popup with what `prepare` gives: a task, or nothing when there is nothing to ask. An unfinished one stays;
   * `again` hears of it.
   */
  async function open({
    preview = false,
    prepare,
    again,
  }: {
    preview?: boolean
    prepare: (record: OwnRecord) => Promise<Task | undefined>
    again?: (popup: OwnPopup) => void
  }): Promise<void> {
    const record = ownRecord()
    if (isOpening) refuse(words.busy)
    const standing = current()
    if (standing && isUnfinished(standing)) {
      if (standing.isShown) show(standing.window)
      if (preview) refuse(words.busy)
      again?.(standing)
      return
    }
    isOpening = true
    try {
      const task = await prepare(record)
      if (isQuiting()) return
      ensureOwn(record)
      if (!task) return
      // What stood there was a preview, or is over.
      close()
      bringUp(task, record)
    } finally {
      isOpening = false
    }
  }

  /** The popup's page has drawn what it shows. */
  function ready(): OwnPopup {
    const shown = current() ?? refuse('班级已切换')
    const { task, record, window } = shown
    show(window)
    if (!isUp(shown)) refuse(words.notShown)
    shown.isShown = true
    rules.shown(shown)
    if (task.session && !task.preview) noteFired(record, task.date, task.session)
    keep(shown)
    return shown
  }

  function noteFired({ kept, file }: OwnRecord, date: string, session: Session): void {
    kept.fired = withoutOld({ ...kept.fired, [`${date}:${session}`]: clock.now() })
    void file.save()
  }

  /** Drops what is older than 30 days from a record by days. */
  function withoutOld<Value>(byDay: Record<string, Value>): Record<string, Value> {
    const oldest = chinaDate(clock.now() - KEPT_MS)
    return Object.fromEntries(Object.entries(byDay).filter(([day]) => day.slice(0, 10) >= oldest))
  }

  function tick(): void {
    const standing = current()
    if (!standing) close()
    if (standing?.isShown) rules.everySecond(standing)
    void flush()
    const record = records.own()
    if (!record || isOpening || isUnfinished(popup)) return
    const { kept, file } = record
    const { active } = kept
    if (active) {
      if (active.date === today()) return void attempt(() => open({ prepare: async () => rules.restore(active) }))
      kept.active = null
      rules.missed?.(kept, active)
      void file.save()
    }
    const now = clock.now()
    const next = rules.due(kept.config, now).find(({ key }) => !kept.fired[key] && isOver(RETRY_MS, attempts.get(record.classId + key)))
    if (!next) return
    attempts.set(record.classId + next.key, now)
    void attempt(() => rules.open(next.session)).then((failure) => {
      if (!failure) return
      console.warn(`[${kind}] ${next.key}:`, failure)
      rules.openingFailed?.(kept, next, failure)
      void file.save()
    })
  }

  // What the school tells, and is told

  /** What the popup of a session shows: from the school, else from what it said earlier today. */
  async function loadContext(session: Session, { preview = false, strict = false } = {}): Promise<Fields> {
    const { classId, kept, file } = ownRecord()
    const asked = { classId, session, date: today() }
    const answer = await connection.request({
      path: `/${kind}-confirmation/context`,
      query: { classId, sessionType: session },
      classId,
      credentials: CREDENTIALS,
      explicit: true,
      timeoutMs: 8000,
      failed: words.unread,
    })
    if (!answer.success && answer.cause === 'left') refuse(answer.message)
    const problem = answer.success ? rules.check(fields(answer.data), asked) : answer.message
    if (!problem) {
      const context = fields(answer.data)
      kept.contexts[session] = context
      void file.save()
      return context
    }
    const status = !answer.success && answer.cause === 'refused' ? answer.status : 0
    const known = kept.contexts[session]
    const instead = preview ? await rules.previewContext(asked) : known && rules.dateOf(known) === asked.date && { ...known, offline: true }
    // A school that refuses means it, unless it said so in an answer that succeeded.
    if (instead && !strict && (preview || status < 400)) return instead
    const explained = !preview && rules.explain?.(answer, session)
    return refuse(explained || (status === 404 || status === 405 ? words.unreleased : problem))
  }

  /** Whether this session needs no popup any more, since the school has its confirmation. */
  function isConfirmed(record: OwnRecord, context: Fields, session: Session): boolean {
    if (!isFields(context.confirmation)) return false
    record.kept.lastResult = { ...context.confirmation, session, at: clock.now(), alreadyConfirmed: true }
    noteFired(record, today(), session)
    return true
  }

  /** Sends what waits: now when forced, else once a minute. */
  async function flush(force = false): Promise<void> {
    while (flushing) {
      if (!force) return
      await flushing
    }
    const record = records.own()
    if (!record || !(force || isOver(FLUSH_MS, flushedAt))) return
    flushedAt = clock.now()
    flushing = sendPending(record, force).catch((error) => console.error(`[${kind}]`, error))
    await flushing
    flushing = undefined
  }

  async function sendPending(record: OwnRecord, force: boolean): Promise<void> {
    const { kept, file } = record
    for (const packet of [...kept.pending]) {
      if (packet.blocked && !force) continue
      if (records.own() !== record) return
      const answer = await rules.send(packet.payload)
      if (answer.success) {
        kept.pending = kept.pending.filter((other) => other !== packet)
        kept.lastResult = { at: clock.now(), ...fields(answer.data) }
      } else {
        if (answer.cause === 'left') return
        const { status, message: error } = answer
        const blocked = answer.cause === 'refused' && status >= 400 && status < 500 && status !== 408 && status !== 429
        Object.assign(packet, { error, blocked })
      }
      void file.save()
      if (!answer.success) return
    }
  }

  /** Stores the popup's outcome and sends it. Says what the school answered; nothing while it waits. */
  async function commit(done: OwnPopup, payload: Commit, more: Partial<Kept> = {}): Promise<Fields | undefined> {
    const { kept, file } = done.record
    if (kept.pending.length >= MOST_PENDING) refuse(words.full)
    const before = Object.fromEntries(Object.keys(more).map((key) => [key, kept[key as keyof Kept]]))
    const others = kept.pending.filter((packet) => packet.payload.id !== payload.id)
    Object.assign(kept, more, { pending: [...others, { payload, createdAt: clock.now() }], active: null })
    done.isDone = true
    const isStored = await file.save()
    await flush(true)
    if (!kept.pending.some((packet) => packet.payload.id === payload.id)) return kept.lastResult ?? {}
    if (isStored) return undefined
    // Neither the disk nor the school has it: the class must not believe so.
    Object.assign(kept, before, { pending: kept.pending.filter((packet) => packet.payload.id !== payload.id), active: done.task })
    done.isDone = false
    return refuse('本机保存失败，请重试')
  }

  stage.report(() => (popup && isUp(popup) ? [{ kind: 'confirmation', origin: 'local', state: 'shown' }] : []))
  // Neither names nor marks are for the next class. The stored task waits for this one.
  connection.onLogin('left', close)

  // What 设置中心 does

  /** Takes over what was edited in the plans, once the school can follow them. */
  async function saveConfig(edited: unknown): Promise<void> {
    const record = ownRecord()
    const { kept, file } = record
    const config = rules.normalizeConfig({ ...kept.config, ...fields(edited) })
    for (const session of Object.keys(config.plans) as Session[]) {
      if (config.plans[session].enabled) await loadContext(session, { strict: true })
    }
    ensureOwn(record)
    const before = kept.config
    kept.config = config
    if (await file.save()) return
    kept.config = before
    refuse('本机保存失败，请重试')
  }

  /** Gives up what the school has refused. */
  function discard(id: string): void {
    const { kept, file } = ownRecord()
    if (flushing) refuse('正在同步，请稍后操作')
    const found = kept.pending.find(({ payload, blocked }) => blocked && payload.id === id)
    const packet = found ?? refuse('只能取消被服务器拒绝的待同步记录')
    kept.pending = kept.pending.filter((other) => other !== packet)
    kept.lastDiscard = { id, at: clock.now(), reason: packet.error ?? '' }
    void file.save()
  }

  const foreign = () => ({ success: false as const, message: words.foreign })

  /** Each kind declares these channels for itself; what they do is the same. */
  function answerSettings(name: 'settings-get' | 'settings-save' | 'open' | 'sync' | 'discard', act: (said: Fields) => unknown): void {
    const answer = told(async (said: unknown) => {
      await act(fields(said))
      return { success: true, ...rules.overview(ownRecord().kept) }
    })
    channels.answer(`${kind}-confirmation-${name}`, senders.page('settings'), answer as never, foreign)
  }
  answerSettings('settings-get', () => {})
  answerSettings('settings-save', saveConfig)
  answerSettings('sync', () => flush(true))
  answerSettings('discard', ({ id }) => discard(text(id)))
  answerSettings('open', ({ session }) => {
    const known = Object.keys(ownRecord().kept.config.plans) as Session[]
    return rules.open(known.find((each) => each === session) ?? refuse('请选择时段'), true)
  })

  return {
    ownRecord,
    ensureOwn,
    current,
    isUp,
    show,
    keep,
    close,
    enlarge: layout.expand,
    /** Somebody closes the popup without an outcome. */
    dismiss(): void {
      const dismissed = current()
      if (dismissed && isUnfinished(dismissed) && dismissed.task.session) {
        dismissed.record.kept.active = null
        void dismissed.record.file.save()
      }
      close()
    },
    open,
    ready,
    noteFired,
    withoutOld,
    loadContext,
    isConfirmed,
    flush,
    commit,
    tick,
    putAway,
    stop() {
      putAway()
      records.close()
    },

    isFlushing: () => flushing !== undefined,

    fromPopup: fromTopFrame(() => popup?.window),
    /** What a page gets that has no business here. */
    foreign,
  }
}

/** The login's fields that open these routes, best first. */
export const CREDENTIALS = ['sessionToken', 'token', 'accessToken']

/** Why something failed; empty when it did not. */
async function attempt(run: () => Promise<unknown>): Promise<string> {
  const outcome = await told(async () => {
    await run()
    return { success: true as const }
  })(undefined)
  return outcome.success ? '' : outcome.message
}
