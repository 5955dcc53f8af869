import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Core } from '../../desktop/main/core'
import { refuse } from '../../desktop/shared/outcome'
import type { TtsVoice } from '../shared/channels'
import type { TtsVoiceKey } from '../shared/voices'
import { createCurrentSpeech, type SpeechEngine } from './speech-engine'
import type { PlaySound } from './speech-player'

const VOICES: Record<TtsVoiceKey, string> = {
  'female-lively': 'zh-CN-XiaoxiaoNeural',
  'female-gentle': 'zh-CN-XiaoyiNeural',
  'female-mature': 'zh-CN-XiaomengNeural',
  'male-lively': 'zh-CN-YunxiNeural',
  'male-news': 'zh-CN-YunyangNeural',
  'male-deep': 'zh-CN-YunjianNeural',
  'child-cute': 'zh-CN-XiaoshuangNeural',
}

const SYNTHESIS_TIMEOUT_MS = 30_000
const LIST_TIMEOUT_MS = 30_000
/** How long a sound file is kept after its speech, since the player lets go of it a little later. */
const FILE_RELEASE_MS = 1000

/** Neural voices, by the program `edge-tts` where it is installed. */
export function createEdgeTTS({
  clock,
  platform,
  runCommand,
  folder,
  playSound,
}: Pick<Core, 'clock' | 'platform' | 'runCommand'> & {
  /** For its sound files. It is emptied: a power cut may have left some. */
  folder: string
  playSound: PlaySound
}): SpeechEngine<TtsVoiceKey> {
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(folder, { recursive: true })
  const { say, silence, isCurrentlySpeaking } = createCurrentSpeech()

  async function synthesise(text: string, voice: TtsVoiceKey, rate: number, volume: number, file: string, signal: AbortSignal) {
    // A text that begins with a dash would be taken for an option.
    const words = text.startsWith('-') ? ` ${text}` : text
    const options = ['--voice', VOICES[voice], `--rate=${signed(rate)}`, `--volume=${signed(volume)}`]
    const { code, errors } = await runCommand('edge-tts', [...options, '--text', words, '--write-media', file], {
      timeoutMs: SYNTHESIS_TIMEOUT_MS,
      signal,
    })
    if (code !== 0) throw new Error(`edge-tts ended with ${code}: ${errors.toString().trim().slice(-500)}`)
    if (!existsSync(file)) refuse('音频文件生成失败')
  }

  return {
    isCurrentlySpeaking,
    stop: async () => silence(),

    async isSupported() {
      const { code } = await runCommand(platform === 'win32' ? 'where' : 'which', ['edge-tts'], { timeoutMs: LIST_TIMEOUT_MS })
      return code === 0
    },

    async getVoices() {
      try {
        const { output } = await runCommand('edge-tts', ['--list-voices'], { timeoutMs: LIST_TIMEOUT_MS, maxOutputBytes: 2 ** 20 })
        return output.toString().split(/\r?\n/).flatMap(voiceOf)
      } catch (error) {
        console.warn('[TTS] neural voices not listed:', error)
        return []
      }
    },

    speak: (text, voice, rate, volume) =>
      say(text, async (signal) => {
        const file = join(folder, `tts_${clock.now()}.mp3`)
        try {
          await synthesise(text, voice, rate, volume, file, signal)
          // The wanted loudness is in the file already.
          const played = await playSound(pathToFileURL(file).href, 100, signal)
          if (!played) refuse('语音文件播放失败')
        } finally {
          clock.after(FILE_RELEASE_MS, () => cleanupFile(file))
        }
      }),
  }
}

const signed = (amount: number) => `${amount >= 0 ? '+' : ''}${amount}%`

function voiceOf(line: string): TtsVoice[] {
  const name = /zh-(CN|TW)/.test(line) && /Name: ([\w-]+)/.exec(line)?.[1]
  if (!name) return []
  return [{ Name: name, Gender: line.includes('Female') ? 'Female' : 'Male', ShortName: name.slice(name.lastIndexOf('-') + 1) }]
}

function cleanupFile(file: string) {
  try {
    rmSync(file, { force: true })
  } catch (error) {
    console.warn('[TTS] speech file not deleted:', error)
  }
}
