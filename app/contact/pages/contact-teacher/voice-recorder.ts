import { closeStream } from '../../../media/kit/close-stream'
import { openMicrophone } from '../../../media/kit/microphone'
import { takeNoPress } from '../../../page-kit/take-no-press'
import { encodePcm16Wav, VOICE_OUTPUT_SAMPLE_RATE } from '../../shared/pcm-wav-encoder'

export const LONGEST_VOICE_SECONDS = 120
const MAX_VOICE_RECORDING_MS = LONGEST_VOICE_SECONDS * 1000
const SHORTEST_MS = 800
const SAMPLES_PER_BLOCK = 4096

export interface VoiceNote {
  bytes: Uint8Array
  durationMs: number
  /** Where the page's player finds it. */
  address: string
}

export type VoiceStatus = 'idle' | 'opening' | 'recording' | 'stopping' | 'recorded'
type Say = (text: string, tone: 'info' | 'error') => void

/** Records one note at a time. `say` hears how it goes, after each change. */
export function createVoiceRecorder(say: Say) {
  let status: VoiceStatus = 'idle'
  let note: VoiceNote | undefined
  let capture: Capture | undefined
  /** When the recording began, by a clock that nobody can set. */
  let began = 0
  let duration = 0
  let limit = 0
  /** Rises whenever something that is still under way no longer counts. */
  let revision = 0

  /** Forgets everything and lets the microphone go. */
  function drop() {
    revision += 1
    clearTimeout(limit)
    capture?.close()
    if (note) URL.revokeObjectURL(note.address)
    capture = undefined
    note = undefined
    status = 'idle'
  }

  function fail(text: string) {
    drop()
    say(text, 'error')
  }

  async function start(): Promise<void> {
    if (status !== 'idle' && status !== 'recorded') return
    drop()
    if (!navigator.mediaDevices || !('AudioContext' in window)) return fail('当前设备不支持语音录制，请改用文字消息。')
    const ticket = revision
    status = 'opening'
    say('正在打开麦克风…', 'info')
    const opened = await openCapture().catch((error) => console.warn('[voice]', error))
    if (ticket !== revision) {
      opened?.close()
      return
    }
    if (!opened) return fail('无法开始录音，请检查麦克风权限。')
    capture = opened
    // The microphone may be pulled out.
    opened.onended(() => ticket === revision && end())
    began = performance.now()
    limit = window.setTimeout(end, MAX_VOICE_RECORDING_MS)
    status = 'recording'
    say('录音中，请说话...', 'info')
  }

  function stop() {
    if (status !== 'recording') return
    const ticket = revision
    clearTimeout(limit)
    duration = elapsed()
    status = 'stopping'
    say('正在整理录音，请稍候...', 'info')
    // Lets the page show that text before it is busy.
    setTimeout(() => ticket === revision && finalizeVoiceRecording())
  }

  /** Stops without a press: one that was about to do so would begin anew. */
  function end() {
    takeNoPress()
    stop()
  }

  function finalizeVoiceRecording() {
    const bytes = capture?.close()
    capture = undefined
    if (!bytes) return fail('没有录到声音，请重新录制。')
    if (duration < SHORTEST_MS) return fail('语音太短，请重新录制。')
    note = { bytes, durationMs: duration, address: URL.createObjectURL(new Blob([bytes], { type: 'audio/wav' })) }
    status = 'recorded'
    say('录音完成，可以试听、重新录音或发送。', 'info')
  }

  const elapsed = () => Math.min(MAX_VOICE_RECORDING_MS, performance.now() - began)

  return {
    status: () => status,
    note: () => note,
    /** In milliseconds. */
    duration: () => (status === 'recording' ? elapsed() : duration),
    start,
    stop,
    drop,
  }
}

interface Capture {
  onended(run: () => void): void
  /** Lets the microphone go and returns what was heard as a file, when there was anything. */
  close(): Uint8Array<ArrayBuffer> | undefined
}

async function openCapture(): Promise<Capture> {
  const stream = await openMicrophone({ channelCount: 1, sampleRate: VOICE_OUTPUT_SAMPLE_RATE })
  const blocks: Float32Array[] = []
  let context: AudioContext | undefined
  let isOpen = true
  try {
    context = openAudio()
    if (context.state === 'suspended') await context.resume()
    const ear = context.createScriptProcessor(SAMPLES_PER_BLOCK, 1, 1)
    ear.onaudioprocess = ({ inputBuffer }) => isOpen && blocks.push(inputBuffer.getChannelData(0).slice())
    // The browser runs this node only while it is connected to an output, which is therefore silent.
    const silence = context.createGain()
    silence.gain.value = 0
    context.createMediaStreamSource(stream).connect(ear).connect(silence).connect(context.destination)
  } catch (error) {
    closeStream(stream)
    void context?.close()
    throw error
  }
  const { sampleRate } = context
  return {
    onended(run) {
      for (const track of stream.getTracks()) track.onended = run
    },
    close() {
      if (!isOpen) return undefined
      isOpen = false
      closeStream(stream)
      void context?.close()
      return blocks.length ? encodePcm16Wav(blocks, sampleRate) : undefined
    },
  }
}

function openAudio(): AudioContext {
  try {
    return new AudioContext({ sampleRate: VOICE_OUTPUT_SAMPLE_RATE })
  } catch {
    return new AudioContext()
  }
}
