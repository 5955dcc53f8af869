import { closeStream } from '../../../media/kit/close-stream'
import { type SoundSignal, waveform } from '../../shared/classroom-evaluation'
import { chooseInput, type InputDevice, judgeInput, type MicrophonePreference, physicalInputs } from '../../shared/classroom-microphones'
import type { ClassroomPreferences } from '../../shared/settings'

// Hears the room as it is, without what browsers do to make voices clearer: that would make a class that reads sound silent.

/** An open input, with what measures its sound. */
interface Open {
  stream: MediaStream
  track: MediaStreamTrack
  context: AudioContext
  analyser: AnalyserNode
}

export interface MicrophoneState {
  phase: 'closed' | 'opening' | 'open' | 'failed'
  /** How it stands, for the teacher. */
  message: string
  /** Names the open microphone; empty without one. */
  key: string
  label: string
  automaticGain: boolean
  inputs: readonly InputDevice[]
  /** Which of them is asked for; empty for the system's own choice. */
  chosen: string
  /** How it was found, or how to find a better one. */
  hint: string
}

export interface RoomMicrophoneNeeds {
  changed: () => void
  preference: () => MicrophonePreference | null
  save: (changes: Pick<ClassroomPreferences, 'microphone'>) => void
  mediaDevices?: MediaDevices
}

const FRAMES = 12
const FRAME_MS = 100
const HINTS = {
  none: '首次使用检测实际输入信号；手动选择后会记住设备。',
  auto: '已记住检测到有效输入的麦克风；可讲话后重新检测。',
  manual: '已记住手动选择的麦克风，下次启动继续使用。',
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

export type RoomMicrophone = ReturnType<typeof createRoomMicrophone>

export function createRoomMicrophone({ changed, preference, save, mediaDevices = navigator.mediaDevices }: RoomMicrophoneNeeds) {
  const samples = new Float32Array(2048)
  let open: Open | undefined
  let phase: MicrophoneState['phase'] = 'closed'
  let message = '声音检测与摄像头可独立使用'
  let hint = ''
  let devices: readonly InputDevice[] = []
  /** Rises with each start and stop: what comes of an earlier one is closed at once. */
  let revision = 0

  const choice = () => chooseInput(devices, preference() ?? undefined)

  function become(next: MicrophoneState['phase'], text: string): void {
    phase = next
    message = text
    changed()
  }

  async function capture(deviceId: string): Promise<Open> {
    const raw = { autoGainControl: false, echoCancellation: false, noiseSuppression: false }
    const stream = await mediaDevices.getUserMedia({ audio: { ...raw, ...(deviceId && { deviceId: { exact: deviceId } }) } })
    // The loudness may be shown a moment late: large pieces of sound cost the PC less.
    const context = new AudioContext({ latencyHint: 'playback' })
    const analyser = context.createAnalyser()
    analyser.fftSize = samples.length
    context.createMediaStreamSource(stream).connect(analyser)
    await context.resume()
    return { stream, context, analyser, track: stream.getAudioTracks()[0] as MediaStreamTrack }
  }

  function release(one: Open | undefined): void {
    closeStream(one?.stream)
    one?.context.close().catch(() => {})
  }

  const read = ({ analyser }: Open): SoundSignal => {
    analyser.getFloatTimeDomainData(samples)
    return waveform(samples)
  }

  async function listenTo(one: Open, isLate: () => boolean) {
    const frames: SoundSignal[] = []
    while (frames.length < FRAMES && !isLate()) {
      frames.push(read(one))
      await pause(FRAME_MS)
    }
    return judgeInput(frames)
  }

  /** The input that hears somebody speak; the open one when no other does better. */
  async function detect(current: Open, isLate: () => boolean): Promise<{ found?: InputDevice }> {
    const say = (text: string) => {
      hint = text
      changed()
    }
    say('请在教室麦克风附近讲话，正在检测当前输入…')
    const inputs = physicalInputs(devices)
    // The system's own choice is in the list under a name of its own, if at all.
    const { deviceId = '', groupId = '' } = current.track.getSettings()
    const own = inputs.find((input) => input.deviceId === deviceId) ?? { kind: 'audioinput', deviceId, label: current.track.label, groupId }
    if ((await listenTo(current, isLate)).usable) return { found: own }
    let best: { device: InputDevice; level: number } | undefined
    for (const device of inputs) {
      if (device === own || isLate()) continue
      say(`请继续讲话，正在检测：${device.label || '麦克风'}`)
      let trial: Open | undefined
      try {
        trial = await capture(device.deviceId)
        const { usable, level } = await listenTo(trial, isLate)
        if (usable && !(best && best.level >= level)) best = { device, level }
      } catch (error) {
        console.warn('[microphone]', device.label, error)
      } finally {
        release(trial)
      }
    }
    return { found: best?.device }
  }

  async function start({ listens = false }: { listens?: boolean } = {}): Promise<void> {
    stop('正在开启声音检测…')
    const ticket = revision
    const isLate = () => ticket !== revision
    phase = 'opening'
    let fresh: Open | undefined
    try {
      await readDevices()
      fresh = await capture(choice().id)
      if (isLate()) return release(fresh)
      // Before the first microphone was opened, the browser does not tell the names of the inputs.
      await readDevices()
      let wanted = choice().id
      if (listens || !preference() || choice().reason === 'missing') {
        const { found } = await detect(fresh, isLate)
        if (isLate()) return release(fresh)
        hint = found ? '已检测到有效输入并记住该麦克风。' : '暂未检测到明确的声音输入；请在麦克风附近讲话后点击“检测可用麦克风”。'
        if (found) {
          const { deviceId, label, groupId } = found
          save({ microphone: { deviceId, label, groupId, source: 'auto' } })
          wanted = deviceId
        }
      }
      if (wanted && wanted !== fresh.track.getSettings().deviceId) {
        release(fresh)
        fresh = await capture(wanted)
        if (isLate()) return release(fresh)
      }
      open = fresh
      watch(fresh)
      become('open', `正在使用：${labelOf(fresh)} · ${isLevelled(fresh) ? '自动适配设备增益' : '本机分析'}`)
    } catch (error) {
      release(fresh)
      if (isLate()) return
      console.warn('[microphone] did not open:', error)
      become('failed', `声音检测不可用：${reasonOf(error)}`)
    }
  }

  function watch(one: Open): void {
    one.track.addEventListener('ended', () => {
      if (open !== one) return
      stop()
      become('failed', '麦克风已断开，请重新选择设备')
    })
  }

  function stop(text = '声音检测已关闭'): void {
    revision += 1
    release(open)
    open = undefined
    become('closed', text)
  }

  async function readDevices(): Promise<void> {
    try {
      devices = (await mediaDevices.enumerateDevices()).map(({ kind, deviceId, label, groupId }) => ({ kind, deviceId, label, groupId }))
    } catch (error) {
      console.warn('[microphone] no list of inputs:', error)
    }
  }

  mediaDevices.addEventListener('devicechange', async () => {
    await readDevices()
    // A microphone that is plugged in again is opened by itself: nobody in a classroom should have to find the button.
    if (phase === 'failed') void start()
    else changed()
  })

  return {
    start,
    stop: () => stop(),
    toggle: () => (phase === 'open' || phase === 'opening' ? stop() : void start()),
    choose(deviceId: string): void {
      const device = devices.find((one) => one.deviceId === deviceId)
      hint = ''
      save({ microphone: { deviceId, label: device?.label ?? '', groupId: device?.groupId ?? '', source: 'manual' } })
      void start()
    },
    /** The sound of this moment; undefined while no microphone is open. */
    read: () =>
      open && {
        signal: read(open),
        isMuted: open.track.muted || open.track.readyState !== 'live',
        isResting: open.context.state !== 'running',
      },
    state(): MicrophoneState {
      const { inputs, reason, id } = choice()
      const missing = reason === 'missing' && '已保存的麦克风未连接，暂用可用输入；请检查设备连接。'
      return {
        phase,
        message,
        key: open ? open.track.getSettings().deviceId || open.track.label || 'default' : '',
        label: open ? labelOf(open) : '',
        automaticGain: !!open && isLevelled(open),
        inputs,
        chosen: id,
        hint: missing || hint || HINTS[preference()?.source ?? 'none'],
      }
    },
  }
}

const labelOf = ({ track }: Open) => track.label || '系统默认麦克风'
const isLevelled = ({ track }: Open) => track.getSettings().autoGainControl === true

const REASONS: Readonly<Record<string, string>> = {
  NotFoundError: '未找到麦克风，请连接后重试',
  NotAllowedError: '麦克风权限未允许，请在系统中允许后重试',
  NotReadableError: '麦克风可能正被其他程序占用',
  OverconstrainedError: '所选麦克风未连接，请重新选择',
}
const reasonOf = (error: unknown) => REASONS[(error as Error).name] ?? '请检查设备后重试'
