import type { TermStart } from '../../class-data/shared/academic-week'
import type { Clock } from '../../desktop/main/clock'
import { createEvents } from '../../desktop/main/events'
import type { Settings } from '../../desktop/main/settings'
import { inTurns } from '../../desktop/main/turns'
import { chinaClock } from '../../desktop/shared/china-time'
import { failure } from '../../desktop/shared/outcome'
import { type Fields, fields, firstText } from '../../desktop/shared/read'
import type { RecurringAnswer } from '../shared/channels'
import type {
  LocalRecurringOccurrence,
  LocalRecurringRule,
  LocalRecurringStateView,
  RecurringModule,
  RecurringRuleView,
} from '../shared/local-recurring-rule'
import { nextOccurrences, occurrenceKey, occurrencesOn } from '../shared/occurrences'
import { type LocalRecurringSnapshot, serverRules } from '../shared/server-rules'
import { openRecurringFile, type RecurringFile } from './recurring-file'
import {
  deleteRule,
  disableSystemPreset,
  type PresetRules,
  type RecurringState,
  readRecurringState,
  replaceServerRules,
  replaceSystemPresetRules,
  resetOverrides,
  rulesOf,
  runnable,
  type StateChange,
  saveLocalRule,
  setModuleEnabled,
  setRuleDisabled,
  setRuleLocalMediaUrl,
} from './recurring-state'

/** How late a reminder still plays, after a restart or when the PC slept. */
const DEFAULT_CATCH_UP_MS = 120_000
/** "Class begins in a minute" is wrong after that minute. */
export const VOICE_REMINDER_MAX_LATENESS_MS = 60_000
/** How far the school's own copy of a reminder may lie from its minute. */
const DEFAULT_REMOTE_MATCH_MS = 600_000

/** What was played later than now by more than this was played by a wrong clock, and plays again at its right time. */
const SET_BACK_MS = 600_000

const MINUTE_MS = 60_000
/** How often the clock is looked at. Nobody tells when it is set, and that must not cost a reminder. */
const LONGEST_WAIT_MS = 1000

export interface SchedulerNeeds {
  clock: Clock
  settings: Settings
  userData: string
  /** When the school's weeks are counted from: courses that take turns are announced by it. */
  term: () => TermStart
  /** Plays an occurrence, or throws. */
  execute: (rule: LocalRecurringRule, occurrence: LocalRecurringOccurrence) => void
  /** Whether an occurrence still waits for the notices on the screen, and may never get its turn. */
  waitsForNotices: (occurrenceKey: string) => boolean
  /** Drops an occurrence that waits, since the class has had it from the school. */
  withdraw: (occurrenceKey: string) => void
}

type SchedulerEvents = {
  /** Something that `getState` tells is different now. */
  changed: () => void
}

interface OpenClass {
  classId: string
  file: RecurringFile
  /** The rules that play, by their time of day: a class may have thousands, and each minute only its own matter. */
  byTime: ReadonlyMap<string, readonly LocalRecurringRule[]>
}

const NOTHING = readRecurringState({}, [])

function byTime(state: RecurringState): OpenClass['byTime'] {
  const rules = new Map<string, LocalRecurringRule[]>()
  for (const rule of rulesOf(state).filter(runnable(state))) {
    const others = rules.get(rule.scheduleTime)
    if (others) others.push(rule)
    else rules.set(rule.scheduleTime, [rule])
  }
  return rules
}

/** Plays the reminders of one class at their minutes, each once, whether or not the school can be reached. */
export function createLocalRecurringScheduler({ clock, settings, userData, term, execute, waitsForNotices, withdraw }: SchedulerNeeds) {
  const events = createEvents<SchedulerEvents>('local-recurring')
  let open: OpenClass | undefined
  let wantedClass = ''
  let opening = Promise.resolve()
  let checkedMinute = 0
  let cancelWait = () => {}

  /** Takes up a class's reminders, and leaves those of the one before. Settles once they are known. */
  function start(classId: string): Promise<void> {
    if (!classId || classId === wantedClass) return opening
    stop()
    wantedClass = classId
    opening = openRecurringFile({ userData, settings, classId }).then((file) => {
      if (wantedClass !== classId) return
      open = { classId, file, byTime: byTime(file.state()) }
      events.tell('changed')
      tick()
    })
    return opening
  }

  function stop(): void {
    cancelWait()
    open?.file.close()
    open = undefined
    wantedClass = ''
  }

  /** Plays what is due, and waits for the next minute. Harmless at any moment. */
  function tick(): void {
    cancelWait()
    checkedMinute = Math.floor(clock.now() / MINUTE_MS)
    startDue()
    wait()
  }

  function wait(): void {
    const toNextMinute = MINUTE_MS - (clock.now() % MINUTE_MS)
    cancelWait = clock.after(Math.min(toNextMinute, LONGEST_WAIT_MS), () => {
      if (Math.floor(clock.now() / MINUTE_MS) === checkedMinute) wait()
      else tick()
    })
  }

  function startDue(): void {
    if (!open) return
    const { file, byTime } = open
    const now = clock.now()
    file.forgetAfter(now + SET_BACK_MS)
    const occurrenceOf = occurrencesOn(now, term())
    const recent = [0, 1, 2].flatMap((ago) => byTime.get(chinaClock(now - ago * MINUTE_MS)) ?? [])
    // By its key, since the school may list a rule twice.
    const due = new Map(
      recent.flatMap((rule): [string, { rule: LocalRecurringRule; scheduledAt: number }][] => {
        const scheduledAt = occurrenceOf(rule) ?? Number.NaN
        const latest = rule.module === 'voiceReminders' ? VOICE_REMINDER_MAX_LATENESS_MS : DEFAULT_CATCH_UP_MS
        if (!(scheduledAt <= now && now - scheduledAt <= latest)) return []
        const key = occurrenceKey(rule, scheduledAt)
        return file.execution(key) ? [] : [[key, { rule, scheduledAt }]]
      }),
    )
    // They are recorded before they play: should the client end then, its next start must not play them again.
    file.record([...due.keys()].map((key) => ({ key, source: 'local', status: 'started', at: now })))
    for (const [key, { rule, scheduledAt }] of due) {
      try {
        execute(rule, { key, scheduledAt, isWanted: () => isOn(rule) })
      } catch (error) {
        console.error('[local-recurring] execution failed:', key, error)
        file.record([{ key, source: 'local', status: 'failed', at: now }])
      }
    }
  }

  /** Takes a new state, which counts at once. Says whether the disk has it too. */
  async function keep(state: RecurringState): Promise<boolean> {
    if (!open) return false
    const saved = open.file.save(state)
    open.byTime = byTime(state)
    tick()
    events.tell('changed')
    return saved
  }

  /** Answers once the disk has the change. */
  async function change(make: (state: RecurringState, now: number) => RecurringState): Promise<RecurringAnswer> {
    return attempt((state, now) => ({ success: true, state: make(state, now) }))
  }

  /** `mustLast`: what the disk refuses is taken back. A new reminder would be missed after the next start, and nobody would know. */
  async function attempt(make: (state: RecurringState, now: number) => StateChange, mustLast = false): Promise<RecurringAnswer> {
    await opening
    if (!open) return failure('请先登录班级')
    const { file } = open
    const before = file.state()
    const changed = make(before, clock.now())
    if (!changed.success) return changed
    const isKept = await keep(changed.state)
    if (mustLast && !isKept && open?.file === file) {
      if (file.state() === changed.state) await keep(before)
      return failure('本机保存失败，请重试')
    }
    return { success: true, state: await getState() }
  }

  const stateNow = () => open?.file.state() ?? NOTHING

  /** Whether a rule still plays, which may have gone or been switched off. */
  const isOn = ({ id }: LocalRecurringRule) => rulesOf(stateNow()).some((rule) => rule.id === id && runnable(stateNow())(rule))

  /** All rules but those of the school that were deleted here. */
  function visibleRules(): LocalRecurringRule[] {
    const deleted = new Set(stateNow().deletedRuleIds)
    return rulesOf(stateNow()).filter(({ id }) => !deleted.has(id))
  }

  function* viewsOf({ enabled, disabledRuleIds }: RecurringState): Generator<RecurringRuleView> {
    const disabled = new Set(disabledRuleIds)
    const next = nextOccurrences(clock.now() - 1000, term())
    for (const rule of visibleRules()) {
      yield { locallyDisabled: disabled.has(rule.id), moduleEnabled: enabled[rule.module], nextRunAt: next(rule) ?? null, ...rule }
    }
  }

  /** All that pages show. */
  async function getState(): Promise<LocalRecurringStateView> {
    const classId = open?.classId ?? ''
    const state = stateNow()
    const { enabled, deletedRuleIds, localRules, systemPresets, syncedAt, version } = state
    const rules = await inTurns(viewsOf(state))
    return {
      classId,
      enabled,
      rules,
      localRuleCount: localRules.length,
      systemPresets,
      deletedCount: deletedRuleIds.length,
      syncedAt,
      version,
    }
  }

  /** The daily or weekly reminder that a broadcast of the school is the copy of. */
  function copiedRule(frame: Fields): LocalRecurringRule | undefined {
    const ruleId = [frame, fields(frame.metadata)]
      .map((one) => firstText(one, 'scheduledBroadcastId', 'scheduled_broadcast_id'))
      .find(Boolean)
    return ruleId ? stateNow().serverRules.find(({ id }) => id === `scheduled-broadcast:${ruleId}`) : undefined
  }

  /** The occurrence of it, if this PC plays it. */
  function copiedOccurrence(frame: Fields, at: number): string {
    const rule = copiedRule(frame)
    const scheduledAt = rule && runnable(stateNow())(rule) ? occurrencesOn(at)(rule) : undefined
    if (!rule || scheduledAt === undefined || Math.abs(scheduledAt - at) > DEFAULT_REMOTE_MATCH_MS) return ''
    return occurrenceKey(rule, scheduledAt)
  }

  return {
    on: events.on,
    start,
    stop,
    tick,
    getState,
    /** The class whose reminders play; empty before the first login. */
    classId: () => open?.classId ?? '',
    /** The rules that were made here, by teachers and presets. */
    localRules: () => stateNow().localRules,
    systemPreset: (key: string) => stateNow().systemPresets[key],
    /** False where the disk has lost some. */
    knowsAllRules: () => open?.file.isWhole === true,
    hasRules: () => rulesOf(stateNow()).length > 0,
    /** Finds a rule among those that `getState` tells. */
    findRule: (ruleId: string) => visibleRules().find(({ id }) => id === ruleId),
    /** The rules whose picture or sound lies on a server. */
    rulesWithMedia: () => visibleRules().filter(({ mediaUrl = '' }) => /^https?:/i.test(mediaUrl)),
    /** The sound files that some rule has, those of presets that are switched off too. */
    mediaInUse(): Set<string> {
      const { localRules, systemPresets } = stateNow()
      const rules = [...localRules, ...Object.values(systemPresets).flatMap((preset) => preset?.savedRules ?? [])]
      return new Set(rules.flatMap(({ mediaItems = [] }) => mediaItems.map(({ localMediaUrl }) => localMediaUrl)))
    },

    /** Takes over the school's rules, unless another class has come meanwhile. */
    async replaceSnapshot(classId: string, snapshot: LocalRecurringSnapshot & { version: string }): Promise<void> {
      const rules = await inTurns(serverRules(snapshot))
      await new Promise(setImmediate)
      if (open?.classId !== classId) return
      await keep(replaceServerRules(open.file.state(), { rules, version: snapshot.version, now: clock.now() }))
    },
    setModuleEnabled: (module: RecurringModule, enabled: boolean) => change((state) => setModuleEnabled(state, module, enabled)),
    setRuleDisabled: (ruleId: string, disabled: boolean) => change((state) => setRuleDisabled(state, ruleId, disabled)),
    saveLocalRule: (rule: Fields) => attempt((state, now) => saveLocalRule(state, rule, now), true),
    deleteRule: (ruleId: string) => change((state, now) => deleteRule(state, ruleId, now)),
    resetOverrides: () => change(resetOverrides),
    replaceSystemPresetRules: (preset: PresetRules) => attempt((state, now) => replaceSystemPresetRules(state, preset, now), true),
    disableSystemPreset: (key: string) => change((state, now) => disableSystemPreset(state, key, now)),
    /** Says where this PC has a rule's picture or sound. */
    async setRuleLocalMediaUrl(media: Parameters<typeof setRuleLocalMediaUrl>[1]): Promise<void> {
      const changed = open && setRuleLocalMediaUrl(open.file.state(), media)
      if (changed) await keep(changed)
    },

    /** Notes that an occurrence never got its turn, so that the school's copy of it may still come. */
    noteMissed: (key: string) => open?.file.record([{ key, source: 'local', status: 'failed', at: clock.now() }]),

    /**
     * Whether the class gets this broadcast of the school from this PC, or has had it already. A copy that comes `lateMs` after its
     * minute counts as little as this PC's own reminder would: 放学了 is no news the next morning.
     */
    shouldSuppressRemoteBroadcast(frame: Fields, at: number, lateMs = 0): boolean {
      if (lateMs > DEFAULT_CATCH_UP_MS && copiedRule(frame)) return true
      const key = copiedOccurrence(frame, at)
      const played = open?.file.execution(key)
      return played?.source === 'local' && played.status !== 'failed' && !waitsForNotices(key)
    },

    /** Notes that the class has had a broadcast of the school, so that this PC does not play it too. */
    noteRemoteBroadcastProcessed(frame: Fields, at: number): void {
      const key = copiedOccurrence(frame, at)
      if (!key || (open?.file.execution(key) && !waitsForNotices(key))) return
      withdraw(key)
      open?.file.record([{ key, source: 'remote', status: 'received', at: clock.now() }])
    },
  }
}

export type LocalRecurringScheduler = ReturnType<typeof createLocalRecurringScheduler>
