import { type ClassroomMode, MODES } from '../../desktop/shared/classroom-modes'
import { between, fields, number, word } from '../../desktop/shared/read'
import { setting } from '../../desktop/shared/setting'
import { readProfile, type SoundProfile } from './classroom-evaluation'
import { type MicrophonePreference, readMicrophone } from './classroom-microphones'
import type { ComparisonScope } from './classroom-ranking'
import type { ReadingStyle } from './classroom-session'

/** How this classroom likes its sessions. */
export interface ClassroomPreferences {
  styles: Record<ClassroomMode, ReadingStyle>
  /** Whether people are told when the class is too loud for a while. */
  alerts: boolean
  /** The size of the text that the class reads, in pixels on a screen of 1920 × 1080. */
  fontSize: 32 | 40 | 48
  comparison: ComparisonScope | 'history'
  /** Whether the class is counted while its camera is on. */
  videoAnalysis: boolean
  /** Null until one was found or chosen. */
  microphone: MicrophonePreference | null
  /** What each microphone was last found to hear of a quiet room. */
  profiles: Record<string, SoundProfile>
}

export const classroomPreferences = setting<ClassroomPreferences>('v2.classroomPreferences', readPreferences)

/** How many profiles are kept. Microphones come and go with the USB port that they are put into. */
const MOST_PROFILES = 20

export function readPreferences(stored: unknown): ClassroomPreferences {
  const { styles, alerts, fontSize, comparison, videoAnalysis, microphone, profiles } = fields(stored)
  const styleOf = (mode: ClassroomMode) => [mode, word(fields(styles)[mode], 'choral', 'free')] as const
  const known = Object.entries(fields(profiles)).flatMap(([key, profile]) => {
    const read = readProfile(profile)
    return read ? [[key, read] as const] : []
  })
  return {
    styles: Object.fromEntries(MODES.map(styleOf)) as ClassroomPreferences['styles'],
    alerts: alerts !== false,
    fontSize: between(Math.round(number(fontSize) / 8) * 8 || 40, 32, 48) as ClassroomPreferences['fontSize'],
    comparison: word(comparison, 'teacher', 'school', 'history'),
    videoAnalysis: videoAnalysis !== false,
    microphone: readMicrophone(microphone) ?? null,
    profiles: Object.fromEntries(known.slice(-MOST_PROFILES)),
  }
}
