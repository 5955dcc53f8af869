import type { Connection } from '../../connection/main/connection'
import { failureText, isCredentialRefusal, payloadOf, succeeded } from '../../connection/shared/envelope'
import { fields, firstText, list, text } from '../../desktop/shared/read'
import type { TtsVoice } from '../shared/channels'
import type { TtsVoiceKey } from '../shared/voices'

export interface CloudTtsAsset {
  audioUrl: string
  /** Null when the server did not say. */
  cached: boolean | null
  source: 'server' | 'payload'
}

export interface CloudSpeechRequest {
  text: string
  voice: TtsVoiceKey
  rate: number
  volume: number
  /** The absolute address of speech that is ready to play; empty when there is none. */
  audioUrl: string
}

/** Any of these may be the one that the speech service of a school accepts. */
const CREDENTIALS = ['sessionToken', 'accessToken', 'jwt', 'token', 'classToken', 'classCode']

/** Speech that the school's server makes. */
export function createCloudSpeech({ http, server, readAuthData }: Pick<Connection, 'http' | 'server' | 'readAuthData'>) {
  return {
    /** Has the audio made, unless the request brings it along. Rejects when there is none. */
    async ensureCloudTtsAudio({ text, voice, rate, volume, audioUrl }: CloudSpeechRequest, signal?: AbortSignal): Promise<CloudTtsAsset> {
      if (audioUrl) return { audioUrl, cached: true, source: 'payload' }
      let failure = new Error('尚未登录，无法请求云端语音')
      for (const credential of credentialsOf(readAuthData())) {
        const reply = await http({
          method: 'POST',
          url: server.resolveServerUrl('/api/v2/tts/ensure'),
          headers: { Authorization: `Bearer ${credential}` },
          body: { text, voiceKey: voice, voiceType: voice, rate, volume },
          timeoutMs: 15_000,
          signal,
        })
        const made = payloadOf(reply)
        const address = firstText(made, 'audioUrl', 'audio_url')
        if (succeeded(reply) && address) {
          const { cached } = fields(made)
          return { audioUrl: server.resolveServerUrl(address), cached: typeof cached === 'boolean' ? cached : null, source: 'server' }
        }
        failure = new Error(failureText(reply, '云端语音没有返回音频地址'))
        console.warn('[TTS] cloud speech refused:', voice, reply.status, failure.message)
        if (!isCredentialRefusal(reply.status)) break
      }
      throw failure
    },

    /** Empty when the server has none or cannot be asked. */
    async getVoices(): Promise<TtsVoice[]> {
      try {
        const reply = await http({ url: server.resolveServerUrl('/api/v2/tts/voices'), timeoutMs: 5000 })
        return list(payloadOf(reply)).map((voice) => {
          const key = firstText(voice, 'key')
          const Gender = key.startsWith('male') ? 'Male' : 'Female'
          return { Name: firstText(voice, 'voiceName', 'voice_name'), ShortName: key, Gender, Source: 'cloud' }
        })
      } catch (error) {
        console.warn('[TTS] cloud voices not listed:', error)
        return []
      }
    },
  }
}

export type CloudSpeech = ReturnType<typeof createCloudSpeech>

const credentialsOf = (auth: unknown) => new Set(CREDENTIALS.map((name) => text(fields(auth)[name])).filter(Boolean))
