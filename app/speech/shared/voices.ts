import { between, text } from '../../desktop/shared/read'

const TTS_VOICE_KEYS = ['female-lively', 'female-gentle', 'female-mature', 'male-lively', 'male-news', 'male-deep', 'child-cute'] as const

export type TtsVoiceKey = (typeof TTS_VOICE_KEYS)[number]

/** The voice that is meant; a word that names none means the first. */
export function normalizeTtsVoiceKey(voiceType: unknown): TtsVoiceKey {
  const word = text(voiceType)
  return TTS_VOICE_KEYS.find((key) => key === word || key === `${word}-lively`) ?? 'female-lively'
}

/** The gender of a voice, which is all that the system's own voices differ in. */
export const genderOf = (voice: TtsVoiceKey) => (voice.startsWith('male-') ? 'male' : 'female')

/** The volume, 0 to 100. It is full where none is given, and for 0, too. */
export const loudness = (volume: number) => between(volume || 100, 0, 100)
