import type { Fields } from '../../desktop/shared/read'

/** What a class can switch off as a whole. */
export const RECURRING_MODULES = ['dailySafety', 'scheduledBroadcasts', 'voiceReminders'] as const

export type RecurringModule = (typeof RECURRING_MODULES)[number]

/** A reminder that this PC plays by itself at its minute. What only some sources know of is left out by the others. */
export interface LocalRecurringRule {
  /** Begins with its source: `daily-safety:`, `scheduled-broadcast:`, `voice-reminder:` or `local-broadcast:`. */
  id: string
  /** The school's own id; of a rule made here, the same as `id`. */
  sourceId: string
  /** Every rule made here belongs to the scheduled broadcasts. */
  module: RecurringModule
  title: string
  /** What is shown and spoken; a voice reminder's may hold places for the names of those on duty. */
  content: string
  /**
   * For a reminder of a lesson whose courses take turns: what is said in 单周 and in 双周, nothing in weeks without a
   * course. All other rules say `content`.
   */
  contentByTurn?: { odd?: string; even?: string }
  scheduleType: 'daily' | 'weekly' | 'once'
  /** `HH:MM`. */
  scheduleTime: string
  /** 1 = Monday to 7 = Sunday, ascending. Only a weekly rule goes by them. */
  weekdays: number[]
  /** `YYYY-MM-DD` of a rule that plays once. */
  specificDate?: string
  /** `banner`, `popup`, `fullscreen` or a word of the school's that the display knows. */
  displayMode: string
  enabled: boolean
  enableTts: boolean
  voiceType: string
  /** Seconds on screen. */
  popupDuration: number
  /** Tells one state of the rule from another. */
  version: string
  /** Travels with what is played. */
  metadata: Fields

  /** `text`, `audio` or another type of broadcast. */
  messageType?: string
  /** Where the school has its picture or sound, and this PC's copy of it, a `file:` address. */
  mediaUrl?: string
  localMediaUrl?: string
  /** How often one occurrence is shown, and the seconds between. */
  repeatCount?: number
  repeatIntervalSec?: number

  /** Made on this PC; the fields below are only known of such rules. */
  locallyCreated?: true
  /** Played in this order. */
  mediaItems?: ImportedLocalAudioItem[]
  /** 0 to 100. */
  audioVolume?: number
  contentStrategy?: ContentStrategy
  /** The texts that a `selected` or `random` rule goes through, one a day. */
  contentPool?: ContentPoolEntry[]
  /** The ready-made text that the rule was given. */
  templateKey?: string
  safetyCategory?: string
  safetyCategoryLabel?: string
  /** The built-in preset that the rule belongs to; empty for a teacher's own. */
  systemPresetKey?: string
  systemPresetLabel?: string
  /** A teacher has edited this rule of a preset, which keeps it from now on. */
  systemPresetCustomized?: boolean
}

export const CONTENT_STRATEGIES = ['fixed', 'selected', 'random', 'recommended'] as const

export type ContentStrategy = (typeof CONTENT_STRATEGIES)[number]

export type ContentPoolEntry = { key: string; title: string; content: string; category: string; categoryLabel: string }

/** A sound file that a teacher brought to this PC. */
export type ImportedLocalAudioItem = { id: string; name: string; size: number; localMediaUrl: string }

/** One time at which a rule plays. */
export interface LocalRecurringOccurrence {
  key: string
  /** Epoch milliseconds. */
  scheduledAt: number
  /** Whether it is still to be shown. While one of its repeats waits, a teacher may switch the rule off. */
  isWanted: () => boolean
}

/** A built-in preset that was switched on or off here. */
export interface SystemPreset {
  enabled: boolean
  label: string
  /** The rules that it has now. */
  ruleCount: number
  summary: string
  /** The settings that its rules were made from, where it has any. */
  configuration?: Fields
  /** Put aside while it is off. */
  savedRules: LocalRecurringRule[]
  updatedAt: number
}

/** A rule, and what becomes of it on this PC. */
export interface RecurringRuleView extends LocalRecurringRule {
  locallyDisabled: boolean
  moduleEnabled: boolean
  /** Epoch milliseconds; null when it does not come within nine days. Also told of rules that are switched off. */
  nextRunAt: number | null
}

/** All that the settings show of the class's reminders. */
export interface LocalRecurringStateView {
  /** Empty before the first login. */
  classId: string
  enabled: Record<RecurringModule, boolean>
  /** Without those of the school that were deleted here. */
  rules: RecurringRuleView[]
  localRuleCount: number
  systemPresets: Partial<Record<string, SystemPreset>>
  deletedCount: number
  /** When the school's rules were last taken over; 0 when they never were. */
  syncedAt: number
  version: string
}
