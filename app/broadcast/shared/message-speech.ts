import type { BroadcastMessage } from './broadcast-message'

/** What `tts-speak` carries for a message; null when it is not to be spoken. */
export function speechOf(message: BroadcastMessage) {
  if (!message.enableTTS || !message.content.trim()) return null
  return {
    text: message.content,
    voiceType: message.ttsVoiceType || 'female-lively',
    rate: 0,
    volume: 100,
    audioUrl: message.ttsAudioUrl,
  }
}
