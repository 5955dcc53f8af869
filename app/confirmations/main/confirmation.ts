import type { BrowserWindow } from 'electron'
import type { Connection } from '../../connection/main/connection'
import type { ConfirmationWindowLayout } from '../../desktop/main/confirmation-layout'
import type { Core } from '../../desktop/main/core'
import { fromTopFrame } from '../../desktop/main/senders'
import { chinaDate } from '../../desktop/shared/china-time'
import { type Fields, fields, isFields, list, text } from '../../desktop/shared/read'
import type { ConfirmationTask, KeptConfirmations, PendingCommit } from '../shared/confirmation'
import { type ClassRecord, createClassRecords } from './class-records'
import { createCommitQueue, type Sent } from './commit-queue'
import { refuse, told } from './refusal'
import type { ConfirmationRules, Popup } from './rules'

export const TICK_MS = 1000
const RETRY_MS = 30_000
/** How long the outcome stands on the screen when nobody puts it away. */
const OUTCOME_MS = 60_000
/** A page that has not drawn anything by then will not come any more. */
const LONGEST_START_MS = 30_000
const KEPT_MS = 30 * 86_400_000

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
  const queue = createCommitQueue<Commit, Kept>({ clock, own: records.own, send: rules.send, full: words.full })
  let popup: OwnPopup | undefined
  let isOpening = false
  const attempts = new Map<string, number>()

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
  /** Yesterday's question makes room for today's, unless people have to answer it. */
  const isUnfinished = (asked: OwnPopup | undefined) =>
    asked !== undefined && !asked.task.preview && !asked.isDone && (asked.task.date === today() || rules.holds?.(asked) === true)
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
    void queue.flush()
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
    // Clocks are set back and forth: what was tried in the future may be tried again.
    const isTried = (key: string) => Math.abs(now - (attempts.get(record.classId + key) ?? Number.NEGATIVE_INFINITY)) < RETRY_MS
    const next = rules.due(kept.config, now).find(({ key }) => !kept.fired[key] && !isTried(key))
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

  /** Stores the popup's outcome and sends it. */
  async function commit(done: OwnPopup, payload: Commit, more: Partial<Kept> = {}): Promise<Sent> {
    const { kept } = done.record
    queue.ensureRoom(done.record)
    const before = Object.fromEntries(Object.keys(more).map((key) => [key, kept[key as keyof Kept]]))
    Object.assign(kept, more, { active: null })
    done.isDone = true
    try {
      const sent = await queue.add(done.record, payload)
      // It floats over the lesson, and after a countdown nobody may be there to close it.
      clock.after(OUTCOME_MS, () => popup === done && close())
      return sent
    } catch (error) {
      Object.assign(kept, before, { active: done.task })
      done.isDone = false
      throw error
    }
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
  answerSettings('sync', () => queue.flush(true))
  answerSettings('discard', ({ id }) => queue.discard(ownRecord(), text(id)))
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
    flush: queue.flush,
    isFlushing: queue.isFlushing,
    commit,
    tick,
    putAway,
    stop() {
      putAway()
      records.close()
    },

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
