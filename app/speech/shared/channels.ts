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
  /** Epoch milliseconds after which it is no longer worth beginning; 0 when there is no such time. */
  deadlineAt?: number
  /** Waits for its turn; else it is heard at once, in place of what somebody wanted to hear before. */
  inTurn?: boolean
}

/**
 * When a page's sound is heard: `inTurn` as what people send, `now` as what somebody has just pressed, and `aside` what takes
 * long and pauses for both.
 */
export type SoundTurn = 'inTurn' | 'now' | 'aside'

/** What a page wants to be heard. Without an address it is the page's own film, which plays and pauses as it is told. */
export type SoundRequest = { id: string; address?: string; turn: SoundTurn }

/** What has become of a page's sound: `waiting` for others, `failed` when it cannot be played. */
export type SoundState = { id: string; state: 'waiting' | 'playing' | 'failed' | 'ended'; at: number; length: number }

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
    /** Stops all that is heard, and what waits; with an id only that request of the same page. */
    'tts-stop': (requestId?: string) => void
    /** Answered on `sound-state`, again and again. */
    'sound-ask': (request: SoundRequest) => void
    /** Ends a sound that the same page has asked for. */
    'sound-stop': (id: string) => void
    /** Sent every few seconds while a page's own film goes on. A film whose page falls silent holds up nobody any more. */
    'sound-goes-on': (id: string) => void
    /** From the player's page: a sound has come to its end, or to a failure. */
    'speech-sound-ended': (end: { id: number; failure: string }) => void
    /** From the player's page, in seconds. */
    'speech-sound-progress': (progress: { id: number; at: number; length: number }) => void
  }

  interface Pushes {
    'tts-speak-complete': (result: TtsSpeakResult) => void
    'sound-state': (state: SoundState) => void
    /** To the player's page. The volume is 0 to 1. A paused sound goes on where it is, any other begins after `from` seconds. */
    'speech-sound-play': (sound: { id: number; address: string; volume: number; from: number }) => void
    'speech-sound-pause': (id: number) => void
    'speech-sound-stop': (id: number) => void
  }
}
