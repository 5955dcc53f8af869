import type { TtsVoice } from '../shared/channels'

/** One of this PC's own ways to speak. It says one thing at a time: a new speech ends the one before. */
export interface SpeechEngine<Voice extends string> {
  isSupported(): Promise<boolean>
  /** Empty when they cannot be had. */
  getVoices(): Promise<TtsVoice[]>
  /** Resolves when all is spoken; rejects with `SpeechStopped` when it was ended on purpose, else with what went wrong. */
  speak(text: string, voice: Voice, rate: number, volume: number): Promise<void>
  stop(): Promise<void>
  isCurrentlySpeaking(): boolean
}

/** Somebody wanted silence or other words: what was being said is not to be said in another way. */
export class SpeechStopped extends Error {
  constructor() {
    super('Speech stopped')
  }
}
