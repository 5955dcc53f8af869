import { existsSync, rmSync } from 'node:fs'
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import type { Speaker } from '../../desktop/main/channels'
import type { Clock } from '../../desktop/main/clock'
import type { RunCommand } from '../../desktop/main/run-command'
import { between, fields, isFields, list, number, text, word } from '../../desktop/shared/read'
import { type PersonDetectionAnswer, readDetectionResult } from '../shared/person-detection'
import { type CountingProgramPlace, createCountingProgram, describeRunner, type Model, models } from './counting-program'
import type { InferenceLease } from './inference-lease'

const MAX_OUTPUT_BYTES = 20 * 2 ** 20
/**
 * The folders of both kinds of jobs, in the system's temporary folder. Each job has a folder of its own there, named after the
 * client's process.
 */
const FOLDERS = { detect: 'class-broadcast-smart-attendance', count: 'class-broadcast-person-count' } as const

export interface PersonCounterNeeds extends CountingProgramPlace {
  clock: Pick<Clock, 'now'>
  runCommand: RunCommand
  lease: InferenceLease
  temporaryFolder: string
  /** This build comes without the program. */
  disabled: boolean
}

/** Who asks, and how long the answer is of use. */
export interface Asking {
  owner: unknown
  givesWay?: boolean
  /** Calls back when the page that asked is gone; returns its own undo. */
  whenGone?: (abandon: () => void) => () => void
}

/** Asks for a page. When the page is gone, its job ends: it would only keep the next one waiting. */
export const askingOf = ({ contents }: Speaker): Asking => ({
  owner: contents,
  whenGone(abandon) {
    contents.once('destroyed', abandon)
    return () => void contents.removeListener('destroyed', abandon)
  },
})

interface Job {
  /** Writes the files that the program reads, and returns the arguments for it. */
  prepare(write: (name: string, content: string | Buffer) => Promise<string>): Promise<string[]>
  model: Model
  timeoutMs: number
  /** Adds more to what the answer says of how the program ran. */
  describe?: (answer: PersonDetectionAnswer) => object
  failed: string
}

type NotCounted = Extract<PersonDetectionAnswer, { success: false }>

/** Finds people in pictures, with a program of its own beside the client: neither pages nor the main process wait for it. */
export function createPersonCounter({ clock, runCommand, lease, temporaryFolder, disabled, ...place }: PersonCounterNeeds) {
  const program = createCountingProgram(place)
  /** Where the pictures of the running job lie. */
  let openFolder = ''

  /** Runs a job in a folder that is removed afterwards: pictures of children stay no longer than they are needed. */
  async function inFolder<Result>(parent: string, use: (folder: string) => Promise<Result>): Promise<Result> {
    await mkdir(parent, { recursive: true })
    const folder = await mkdtemp(join(parent, `job-${process.pid}-`))
    openFolder = folder
    try {
      return await use(folder)
    } finally {
      // On Windows the program may hold them for a moment after its end.
      await rm(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 }).catch((error) =>
        console.error('[person-count] pictures were left behind:', error),
      )
    }
  }

  /** Runs one job under the lease, if there is something to do. */
  async function run(
    { owner, givesWay, whenGone }: Asking,
    { busy, folder, read }: { busy: string; folder: string; read: () => Job | NotCounted },
  ): Promise<PersonDetectionAnswer> {
    if (disabled) return notCounted('feature-excluded', '此安装包未包含本地人数识别算法')
    const claim = lease.acquire(owner, { givesWay })
    if (!claim) return notCounted('ai-busy', busy)
    const stay = whenGone?.(claim.abandon)
    try {
      const job = read()
      if ('success' in job) return job
      return await inFolder(join(temporaryFolder, folder), (jobFolder) => work(job, jobFolder, claim.signal))
    } catch (error) {
      console.error('[person-count]', error)
      return notCounted('', '无法处理图片，请检查本机磁盘空间后重试')
    } finally {
      stay?.()
      claim.release()
    }
  }

  async function work({ prepare, model, timeoutMs, describe, failed }: Job, folder: string, signal: AbortSignal) {
    const args = await prepare(async (name, content) => {
      const path = join(folder, name)
      await writeFile(path, content, { mode: 0o600 })
      return path
    })
    const runners = program.runners(program.script() ?? '')
    let reason = ''
    for (const runner of runners) {
      try {
        const options = { timeoutMs, signal, maxOutputBytes: MAX_OUTPUT_BYTES }
        const { code, output, errors } = await runCommand(runner.command, [...runner.args, ...args], options)
        if (code !== 0) throw new Error(lastLine(errors) || `${runner.command} ended with ${code}`)
        const answer = readDetectionResult(JSON.parse(output.toString('utf8').trim() || '{}'))
        if (!answer.success) return { ...answer, message: answer.message || failed }
        const runtime = { ...answer.runtime, model: models[model], ...describe?.(answer), ...describeRunner(runner) }
        return { ...answer, runtime }
      } catch (error) {
        console.warn('[person-count]', runner.command, error)
        reason = (error as Error).message
        if (signal.aborted) break
      }
    }
    return { ...notCounted('ai-runtime-unavailable', reason || failed), attemptedRunners: runners.map(({ command }) => command) }
  }

  /** The arguments for what people can choose in both kinds of jobs. */
  function options(request: Record<string, unknown>, model: Model) {
    const threshold = { seats: 0.5, headFused: 0.27, person: 0.28, fallback: 0.28 }[model]
    return [
      ...['--score-threshold', `${clampLocalAiNumber(request.scoreThreshold, threshold, 0.05, 0.95)}`],
      ...['--tile-mode', word(request.tileMode, 'adaptive', 'auto', 'on', 'off')],
      ...['--tile-grid', `${Math.round(clampLocalAiNumber(request.tileGrid, program.findModel('person') ? 5 : 4, 4, 7))}`],
    ]
  }

  function missing(model: Model, texts: { script: string; model: string }): NotCounted | undefined {
    if (!program.script()) return notCounted('worker-missing', texts.script)
    return program.findModel(model) ? undefined : notCounted('model-missing', texts.model)
  }

  function detection(said: unknown): Job | NotCounted {
    const request = fields(said)
    const images = list(request.images).filter((image): image is string => typeof image === 'string' && image !== '')
    if (images.length === 0) return notCounted('', '缺少检测图片')
    const model = program.chooseModel(text(request.detectorMode) || 'p2pnet')
    const absent = missing(model, { script: '智能考勤AI worker未安装', model: '未安装ONNX模型，已降级为手动确认' })
    if (absent) return absent

    const isSeries = images.length > 1
    const countMode = word(request.countMode, model === 'seats' ? 'p2pnet' : 'fused', 'fused', 'head', 'p2pnet')
    const seatwiseMode = word(request.seatwiseMode, isSeries ? 'shadow' : 'off', 'on', 'off', 'shadow')
    const knownSeats = program.seatLayoutOf(text(request.classId))
    return {
      model,
      timeoutMs: isSeries ? 180_000 : model === 'seats' ? 75_000 : 30_000,
      failed: 'Smart-attendance AI runtime failed',
      describe: (answer) => ({
        seatLayout: isFields(request.seatLayout) ? 'payload' : (knownSeats ?? ''),
        seatMappingMode: answer.success ? answer.seatMapping.mode : '',
      }),
      async prepare(write) {
        const at = clock.now()
        const writeJson = (name: string, value: unknown) => write(`${name}-${at}.json`, JSON.stringify(value, null, 2))
        const pictures: string[] = []
        for (const [index, image] of images.entries()) pictures.push(await write(`snapshot-${at}-${index}.jpg`, pictureOf(image)))
        return [
          ...(isSeries ? ['--images-json', await writeJson('snapshot-list', pictures)] : ['--image', ...pictures]),
          ...['--model', program.findModel(model) ?? ''],
          ...['--students', await writeJson('students', list(request.students))],
          ...['--seat-layout', isFields(request.seatLayout) ? await writeJson('seat-layout', request.seatLayout) : (knownSeats ?? '')],
          ...options(request, model),
          ...['--count-mode', countMode],
          ...(seatwiseMode === 'off' ? [] : ['--seatwise-mode', seatwiseMode]),
          ...(isSeries && request.adaptiveSequence === true ? ['--adaptive-sequence'] : []),
        ]
      },
    }
  }

  function count(said: unknown): Job | NotCounted {
    const request = fields(said)
    const image = typeof request.imageBase64 === 'string' ? request.imageBase64 : ''
    const videoPath = text(request.videoPath)
    if (!image && !videoPath) return notCounted('input-missing', 'Missing imageBase64 or videoPath')
    if (image && videoPath) return notCounted('input-conflict', 'Provide imageBase64 or videoPath, not both')
    const model = program.chooseModel(request.detectorMode === 'head-fused' ? 'head-fused' : 'person')
    const absent = missing(model, { script: 'Person-count worker is not installed', model: 'ONNX person-count model is not installed' })
    if (absent) return absent
    const video = videoPath && resolve(videoPath)
    if (video && !existsSync(video)) return notCounted('video-missing', 'Video file not found')

    const choose = (name: string, otherwise: number, lowest: number, highest: number) =>
      clampLocalAiNumber(request[name], otherwise, lowest, highest)
    return {
      model,
      timeoutMs: Math.round(choose('timeoutMs', video ? 120_000 : 30_000, 5000, 600_000)),
      failed: 'Local AI runtime is unavailable',
      prepare: async (write) => [
        ...['--model', program.findModel(model) ?? ''],
        ...(video ? ['--video', video] : ['--image', await write(`person-count-${clock.now()}.jpg`, pictureOf(image))]),
        ...options(request, model).slice(0, 2),
        ...['--sample-interval-seconds', `${choose('sampleIntervalSeconds', 1, 0.2, 10)}`],
        ...['--max-frames', `${Math.round(choose('maxFrames', video ? 30 : 1, 1, 300))}`],
        ...['--start-seconds', `${choose('startSeconds', 0, 0, 86_400)}`],
        ...['--end-seconds', `${choose('endSeconds', 0, 0, 86_400)}`],
        ...options(request, model).slice(2),
        ...['--count-mode', word(request.countMode, 'fused', 'head')],
      ],
    }
  }

  return {
    /** Finds a class's pupils. */
    detect: (request: unknown, asking: Asking) =>
      run(asking, {
        busy: '人数检测正在进行，请等待当前检测结束',
        folder: FOLDERS.detect,
        read: () => detection(request),
      }),
    /** Counts people, without finding out who they are. */
    count: (request: unknown, asking: Asking) =>
      run(asking, { busy: '人数检测正在进行', folder: FOLDERS.count, read: () => count(request) }),
    /** Call at the start. A client that lost its power in the middle of a job has left the class's pictures behind. */
    async removeLeftBehind(): Promise<void> {
      for (const parent of Object.values(FOLDERS).map((name) => join(temporaryFolder, name))) {
        for (const name of await readdir(parent).catch(() => [])) {
          const owner = /^job-(\d+)-/.exec(name)?.[1]
          if (owner && !isRunning(Number(owner))) await rm(join(parent, name), { recursive: true, force: true })
        }
      }
    },
    /** Call at quitting, so that nothing of a job outlives the client. */
    stop(): void {
      lease.stop()
      if (openFolder) rmSync(openFolder, { recursive: true, force: true })
    },
  }
}

export type PersonCounter = ReturnType<typeof createPersonCounter>

const notCounted = (reason: string, message: string): NotCounted => ({ success: false, reason, message })

const pictureOf = (dataUrl: string) => Buffer.from(dataUrl.replace(/^data:image\/[\w.+-]+;base64,/, ''), 'base64')

/** Keeps a number within its limits. `otherwise` takes its place if it is missing, 0 or no number. */
export function clampLocalAiNumber(value: unknown, otherwise: number, lowest: number, highest: number): number {
  const given = number(value)
  return between(Number.isFinite(given) && given !== 0 ? given : otherwise, lowest, highest)
}

function isRunning(processId: number): boolean {
  try {
    return process.kill(processId, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

const lastLine = (errors: Buffer) => errors.toString('utf8').trim().split('\n').at(-1)?.trim() ?? ''
