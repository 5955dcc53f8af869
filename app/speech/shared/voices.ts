import { between, text } from '../../desktop/shared/read'

const TTS_VOICE_KEYS = ['female-lively', 'female-gentle', 'female-mature', 'male-lively', 'male-news', 'male-deep', 'child-cute'] as const

export type TtsVoiceKey = (typeof TTS_VOICE_KEYS)[number]

/** The voice that is meant; a word that names none means the first. */
export function normalizeTtsVoiceKey(voiceType: unknown): TtsVoiceKey {
  const word = text(voiceType)
  return TTS_VOICE_KEYS.find((key) => key === word || key === `${word}-lively`) ?? 'female-lively'
}

/** All that the system's own voices tell apart. */
export const genderOf = (voice: TtsVoiceKey) => (voice.startsWith('male-') ? 'male' : 'female')

/** 0 to 100; nothing given, and 0 too, is full loudness. */
export const loudness = (volume: number) => between(volume || 100, 0, 100)
