/** Words to speak; what is left out takes its default. */
export type TtsSpeakRequest = {
  /** Comes back with the result. */
  requestId?: string
  text: string
  voiceType?: string
  rate?: number
  /** 0 to 100. */
  volume?: number
  /** Speech that is ready to play. */
  audioUrl?: string
  /** Epoch milliseconds after which it is no longer worth speaking; 0 when there is no such time. */
  deadlineAt?: number
  /** Waits for the end of what is being spoken: two voices at once are not understood. */
  inTurn?: boolean
}

/** How a speech ended, told once it has. */
export type TtsSpeakResult = {
  requestId: string
  /** Spoken to its end. */
  success: boolean
  error: string | null
  mode: 'cloud' | 'local-edge' | 'local-windows' | 'none'
  /** Where the cloud's audio came from: made by the school's server, or named by the request. */
  cloudSource: 'server' | 'payload' | null
  cloudCached: boolean | null
  audioUrl: string | null
}

/** A voice that can be had. */
export type TtsVoice = { Name: string; Gender: string; ShortName?: string; Culture?: string; Source?: 'cloud' }

declare module '../../desktop/shared/channels' {
  interface Requests {
    'tts-is-supported': () => boolean
    'tts-get-voices': () => TtsVoice[]
    /** Whether one of this PC's own voices speaks. */
    'tts-is-speaking': () => boolean
  }

  interface Messages {
    /** Answered on `tts-speak-complete`. */
    'tts-speak': (request: TtsSpeakRequest) => void
    /** Stops what is being spoken, and what waits; with an id only that request of the same page. */
    'tts-stop': (requestId?: string) => void
    /** From the player's page: a sound has come to its end, or to a failure. */
    'speech-sound-ended': (end: { id: number; failure: string }) => void
  }

  interface Pushes {
    'tts-speak-complete': (result: TtsSpeakResult) => void
    /** To the player's page. The volume is 0 to 1. */
    'speech-sound-play': (sound: { id: number; address: string; volume: number }) => void
    'speech-sound-stop': (id: number) => void
  }
}
