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
}

export type Messages = {
  'tts-speak': (request: TtsSpeakRequest) => void
  /** Stops what is being spoken. */
  'tts-stop': () => void
}
