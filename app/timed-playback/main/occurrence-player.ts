import type { Broadcast } from '../../broadcast/main'
import { type BroadcastMessage, normalizeGatewayMessage } from '../../broadcast/shared/broadcast-message'
import type { ClassData } from '../../class-data/main'
import { pupilName } from '../../class-data/shared/pupils'
import type { Clock } from '../../desktop/main/clock'
import type { Stage } from '../../desktop/main/stage'
import { chinaDate } from '../../desktop/shared/china-time'
import { type Fields, fields, firstText, list } from '../../desktop/shared/read'
import type { LocalRecurringOccurrence, LocalRecurringRule } from '../shared/local-recurring-rule'
import { resolveRuleContent } from '../shared/occurrences'
import type { ImportedAudio } from './imported-audio'
import { VOICE_REMINDER_MAX_LATENESS_MS } from './local-recurring-scheduler'
import { isUsableFile } from './media-files'

/** How often a reminder looks whether the screen is free, and how long it waits for that at all. */
export const LOCAL_RECURRING_PRIORITY_RETRY_MS = 15_000
export const LOCAL_RECURRING_PRIORITY_MAX_DEFER_MS = 300_000

export interface OccurrencePlayerNeeds {
  clock: Clock
  broadcast: Pick<Broadcast, 'processMessageData' | 'visibleImmediateBroadcastExists'>
  classData: Pick<ClassData, 'getClassDataCache'>
  importedAudio: Pick<ImportedAudio, 'enqueue'>
  /** The class whose reminders play. */
  classId: () => string
  stage: Pick<Stage, 'isLeftInPeace'>
  /** Hears of an occurrence that the class has not had, since notices kept the screen. */
  missed: (occurrenceKey: string) => void
}

/** One occurrence, which may be shown several times. */
interface Run {
  key: string
  /** It was shown at least once. */
  isSeen?: boolean
  isWithdrawn?: boolean
}

/** Makes messages of reminders, and shows them when nothing that people sent is on the screen. */
export function createOccurrencePlayer(needs: OccurrencePlayerNeeds) {
  const { clock, broadcast, classData, importedAudio, classId, stage, missed } = needs
  /** Those that the class has not seen yet, by their keys. */
  const waiting = new Map<string, Run>()

  function giveUp(run: Run): void {
    if (waiting.delete(run.key)) missed(run.key)
  }

  /** Shows a message now, or as soon as it disturbs nobody, while it is still worth it and its class is here. */
  function dispatch(message: BroadcastMessage, run: Run, firstAttemptAt = clock.now()): void {
    const { messageId, voiceReminderDeadlineAt: deadline } = message
    const now = clock.now()
    const isLate = deadline > 0 && now > deadline
    const isFree = !broadcast.visibleImmediateBroadcastExists()
    if (run.isWithdrawn) return
    if (String(message.classId) !== classId()) return void waiting.delete(run.key)
    if (isLate) {
      console.info('[local-recurring] voice reminder skipped after its one-minute window:', messageId)
      giveUp(run)
    } else if (isFree) {
      run.isSeen = true
      waiting.delete(run.key)
      broadcast.processMessageData(message)
    } else if (now - firstAttemptAt >= LOCAL_RECURRING_PRIORITY_MAX_DEFER_MS) {
      console.info('[local-recurring] skipped after immediate broadcast kept priority:', messageId)
      giveUp(run)
    } else {
      console.info('[local-recurring] deferred because an immediate broadcast is active:', messageId)
      if (!run.isSeen) waiting.set(run.key, run)
      const untilDeadline = deadline ? deadline - now + 1 : Number.POSITIVE_INFINITY
      clock.after(Math.min(LOCAL_RECURRING_PRIORITY_RETRY_MS, untilDeadline), () => dispatch(message, run, firstAttemptAt))
    }
  }

  function executeLocalRecurringRule(rule: LocalRecurringRule, occurrence: LocalRecurringOccurrence): void {
    const ofClass = classId()
    const { title, content: written, key, category, categoryLabel } = resolveRuleContent(rule, occurrence.scheduledAt)
    const isDuty = rule.metadata.reminderType === 'duty'
    const content = isDuty ? withDuty(written, classData.getClassDataCache('dutyToday', ofClass)?.data, clock.now()) : written
    const isVoiceReminder = rule.module === 'voiceReminders'
    const mediaUrl = isUsableFile(rule.localMediaUrl) ? rule.localMediaUrl : (rule.mediaUrl ?? '')
    const id = `local-${occurrence.key}`
    const record: Fields = {
      messageId: id,
      classId: ofClass,
      messageType: rule.messageType,
      title,
      content,
      mediaUrl,
      displayMode: displayModeOf(rule),
      metadata: {
        // Nobody speaks here: what it is about stands in their place.
        sender: title,
        ...rule.metadata,
        localRecurring: true,
        localOccurrenceKey: occurrence.key,
        scheduledBroadcastId: rule.module === 'scheduledBroadcasts' ? rule.sourceId : undefined,
        voiceReminderDeadlineAt: isVoiceReminder ? occurrence.scheduledAt + VOICE_REMINDER_MAX_LATENESS_MS : undefined,
        scheduleTime: rule.scheduleTime,
        enableTTS: rule.enableTts,
        ttsVoiceType: rule.voiceType,
        popup_duration: rule.popupDuration,
        templateKey: key,
        safetyCategory: category,
        safetyCategoryLabel: categoryLabel,
        priority: 'low',
      },
    }
    const run: Run = { key: occurrence.key }
    const show = (more: Fields = {}) =>
      dispatch(normalizeGatewayMessage({ ...record, ...more }, { classId: ofClass, now: clock.now() }), run)

    if (rule.messageType === 'audio' && rule.mediaItems?.length) {
      const silent = { ...fields(record.metadata), enableTTS: false }
      importedAudio.enqueue(rule, () => show({ messageType: 'text', mediaUrl: '', metadata: silent }))
      console.info('[local-recurring] imported audio queued:', rule.id, occurrence.key, rule.mediaItems.length)
      return
    }
    const repeats = rule.module === 'scheduledBroadcasts' ? (rule.repeatCount ?? 1) : 1
    const spacing = Math.max(1, rule.repeatIntervalSec || 3) * 1000
    show()
    for (let repeat = 1; repeat < repeats; repeat++) clock.after(repeat * spacing, show)
    console.info('[local-recurring] executed:', rule.id, occurrence.key, repeats)
  }

  return {
    executeLocalRecurringRule,
    /** While the class sits an exam or is on the phone, nothing may take its place. */
    waitsForNotices: (key: string): boolean => waiting.has(key) && !stage.isLeftInPeace(),
    withdraw(key: string): void {
      const run = waiting.get(key)
      if (run) run.isWithdrawn = true
      waiting.delete(key)
    },
  }
}

/** Modes of the school's that this client shows as a banner, and those that the display knows by itself. */
function displayModeOf({ displayMode }: LocalRecurringRule): string {
  const mode = displayMode.toLowerCase()
  return ['', 'welcome', 'scroll'].includes(mode) ? 'banner' : mode
}

/** Puts those who are on duty today into a text; `snapshot` is what was last heard of them. */
function withDuty(written: string, snapshot: unknown, now: number): string {
  const duty = fields(fields(snapshot).data)
  const items = duty.date === chinaDate(now) ? list(duty.items) : []
  const onDuty = items
    .map((item) => ({
      name: pupilName(item),
      area: firstText(item, 'duty_area_name', 'dutyAreaName', 'duty_area', 'dutyArea'),
    }))
    .filter(({ name }) => name)
  const names = (people: typeof onDuty) => [...new Set(people.map(({ name }) => name))].join('、')
  const areas = [...new Set(onDuty.map(({ area }) => area).filter(Boolean))]
  const byArea = areas.map((area) => `${area}：${names(onDuty.filter((one) => one.area === area))}`).join('；')
  return written
    .replace(/\{(值日同学|学生名单)\}/g, () => names(onDuty) || '值日同学')
    .replace(/\{清洁区\}/g, () => byArea && `清洁区安排：${byArea}。`)
}
