import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createTestFolder } from '../../../test/test-folder'
import type { CommandOptions, RunCommand } from '../../desktop/main/run-command'
import { list, text } from '../../desktop/shared/read'
import { createInferenceLease } from './inference-lease'
import { type Asking, createPersonCounter } from './person-counter'

const SCRIPT = 'ai-worker/person_count_worker.py'
const SEATS = 'models/smart_attendance_people_1280x640.onnx'
const PERSON = 'models/yolov8m_person.onnx'
const PICTURE = `data:image/jpeg;base64,${Buffer.from('picture').toString('base64')}`
const page: Asking = { owner: 'page' }

type Run = (program: string, args: readonly string[], options: CommandOptions) => string | Error | Promise<string>

function open(
  context: TestContext,
  {
    files = [SCRIPT, SEATS],
    disabled = false,
    platform = 'linux' as NodeJS.Platform,
    environment = { LOCAL_AI_PYTHON: 'counter' } as NodeJS.ProcessEnv,
    run = (() => '{"success":true,"personCount":2}') as Run,
  } = {},
) {
  for (const method of ['warn', 'error'] as const) context.mock.method(console, method, () => {})
  const appFolder = createTestFolder(context)
  const temporaryFolder = createTestFolder(context)
  for (const file of files) {
    mkdirSync(dirname(join(appFolder, file)), { recursive: true })
    writeFileSync(join(appFolder, file), '')
  }
  const calls: { program: string; args: string[]; timeoutMs: number }[] = []
  const runCommand: RunCommand = async (program, args, options) => {
    calls.push({ program, args: args.map((arg) => arg.replace(`${appFolder}/`, '')), timeoutMs: options.timeoutMs })
    const said = await run(program, args, options)
    if (said instanceof Error) throw said
    return { code: said === 'broken' ? 1 : 0, output: Buffer.from(said), errors: Buffer.from('Traceback\nno memory\n') }
  }
  const lease = createInferenceLease()
  const clock = { now: () => 5 }
  const place = { platform, environment, homeFolder: appFolder, appFolder, resourcesFolder: undefined, temporaryFolder }
  const counter = createPersonCounter({ ...place, clock, runCommand, lease, disabled })
  const left = () => readdirSync(temporaryFolder).flatMap((folder) => readdirSync(join(temporaryFolder, folder)))
  return { counter, lease, calls, left, appFolder, temporaryFolder }
}

const argumentOf = (args: readonly string[], name: string) => args[args.indexOf(name) + 1]

test('the program gets the pictures, the class and its seats, and nothing of them stays behind', async (context) => {
  const seen: unknown[] = []
  const { counter, calls, left } = open(context, {
    run(_program, args) {
      const read = (name: string) => JSON.parse(readFileSync(argumentOf(args, name) ?? '', 'utf8'))
      const [picture] = list(read('--images-json'))
      seen.push(readFileSync(text(picture), 'utf8'), read('--students'), read('--seat-layout'))
      return '{"success":true,"seatMapping":{"enabled":true,"absenceReliable":true},"results":[{"student_id":3,"status":"present"}]}'
    },
  })
  const answer = await counter.detect(
    { images: [PICTURE, PICTURE, ''], students: [{ id: 3 }], seatLayout: { rows: 2 }, adaptiveSequence: true, tileGrid: 9 },
    page,
  )
  assert.deepEqual(seen, ['picture', [{ id: 3 }], { rows: 2 }])
  assert.deepEqual(answer.success && [answer.specificAbsenceAvailable, answer.results[0]?.studentId], [true, '3'])
  const [{ program, args, timeoutMs } = { program: '', args: [], timeoutMs: 0 }] = calls
  assert.deepEqual([program, args[0], timeoutMs], ['counter', SCRIPT, 180_000])
  assert.equal(
    args.slice(args.indexOf('--score-threshold')).join(' '),
    '--score-threshold 0.5 --tile-mode adaptive --tile-grid 7 --count-mode p2pnet --seatwise-mode shadow --adaptive-sequence',
  )
  assert.deepEqual(left(), [])
})

test('a single picture is counted by the seats that the build has for its class, if it has any', async (context) => {
  const known = 'models/seat-layouts/12.json'
  const { counter, calls } = open(context, { files: [SCRIPT, SEATS, known] })
  for (const classId of ['12', '13', '../../package']) await counter.detect({ images: [PICTURE], classId }, page)
  assert.deepEqual(
    calls.map(({ args }) => argumentOf(args, '--seat-layout')),
    [known, '', ''],
  )
  assert.deepEqual([calls[0]?.timeoutMs, calls[0]?.args.includes('--seatwise-mode')], [75_000, false])
})

test('people are counted in a picture or a video, with limits for all that can be chosen', async (context) => {
  const { counter, calls, appFolder } = open(context, { files: [SCRIPT, PERSON, 'class.mp4'] })
  await counter.count({ imageBase64: PICTURE, scoreThreshold: 0.01, timeoutMs: 1000 }, page)
  await counter.count({ videoPath: join(appFolder, 'class.mp4'), scoreThreshold: 0, startSeconds: 60, maxFrames: 12 }, page)
  const tellings = calls.map(({ args, timeoutMs }) => [timeoutMs, args.slice(args.indexOf('--score-threshold')).join(' ')])
  const tiles = '--tile-mode adaptive --tile-grid 5 --count-mode fused'
  assert.deepEqual(tellings, [
    [5000, `--score-threshold 0.05 --sample-interval-seconds 1 --max-frames 1 --start-seconds 0 --end-seconds 0 ${tiles}`],
    [120_000, `--score-threshold 0.28 --sample-interval-seconds 1 --max-frames 12 --start-seconds 60 --end-seconds 0 ${tiles}`],
  ])
})

test('what cannot be counted is refused with its reason', async (context) => {
  const cases: [options: Parameters<typeof open>[1], request: object, reason: string][] = [
    [{ disabled: true }, {}, 'feature-excluded'],
    [{}, {}, 'input-missing'],
    [{}, { imageBase64: PICTURE, videoPath: 'a.mp4' }, 'input-conflict'],
    [{ files: [] }, { imageBase64: PICTURE }, 'worker-missing'],
    [{ files: [SCRIPT] }, { imageBase64: PICTURE }, 'model-missing'],
    [{ files: [SCRIPT, PERSON] }, { videoPath: 'missing.mp4' }, 'video-missing'],
  ]
  for (const [options, request, reason] of cases) {
    const { counter, calls } = open(context, options)
    const answer = await counter.count(request, page)
    assert.deepEqual([!answer.success && answer.reason, calls], [reason, []])
  }
})

test('each way to run the program is tried before it counts as failed', async (context) => {
  const said: Record<string, string | Error> = { own: 'broken', python3: new Error('spawn python3 ENOENT'), python: 'no JSON' }
  const { counter, calls, left } = open(context, { environment: { LOCAL_AI_PYTHON: 'own' }, run: (program) => said[program] ?? '' })
  const answer = await counter.detect({ images: [PICTURE] }, page)
  assert.deepEqual(!answer.success && [answer.reason, answer.attemptedRunners], ['ai-runtime-unavailable', ['own', 'python3', 'python']])
  assert.deepEqual([calls.length, left()], [3, []])
  said.python = '{"success":true}'
  assert.equal((await counter.detect({ images: [PICTURE] }, page)).success, true)

  const worker = 'ai-runtime/person_count_worker/person_count_worker.exe'
  const environment = { LOCAL_AI_WORKER: '/missing.exe' }
  const windows = open(context, { platform: 'win32', environment, files: [SCRIPT, SEATS, worker] })
  await windows.counter.detect({ images: [PICTURE] }, page)
  assert.deepEqual([windows.calls[0]?.program.endsWith(worker), windows.calls[0]?.args[0]], [true, '--image'])
})

test('one job runs at a time, and ends when nobody waits for it', async (context) => {
  const stopped: Run = (_program, _args, { signal }) =>
    new Promise((_resolve, reject) => signal?.addEventListener('abort', () => reject(new Error('stopped'))))
  const { counter, lease, calls, left } = open(context, { run: stopped })
  const job = { images: [PICTURE] }
  const started = async (count: number) => {
    while (calls.length < count) await new Promise(setImmediate)
  }

  const observation = counter.detect(job, { owner: 'observer', givesWay: true })
  const second = await counter.detect(job, page)
  assert.deepEqual(second, { success: false, reason: 'ai-busy', message: '人数检测正在进行，请等待当前检测结束' })
  await started(1)
  lease.cancel('page')
  lease.cancel('observer')
  assert.equal((await observation).success, false)

  let leave = () => {}
  const asking: Asking = {
    owner: 'page',
    whenGone(abandon) {
      leave = abandon
      return () => {}
    },
  }
  const abandoned = counter.detect(job, asking)
  await started(2)
  lease.cancel('page')
  leave()
  assert.equal((await abandoned).success, false)
  assert.deepEqual([calls.length, left()], [2, []])
})

test('pictures that a killed client has left behind are removed, and those of a running one stay', async (context) => {
  const { counter, left, temporaryFolder } = open(context)
  const ended = spawnSync(process.execPath, ['--version']).pid
  for (const owner of [ended, process.pid]) {
    const folder = join(temporaryFolder, 'class-broadcast-smart-attendance', `job-${owner}-a1b2c3`)
    mkdirSync(folder, { recursive: true })
    writeFileSync(join(folder, 'snapshot-5-0.jpg'), 'picture')
  }
  await counter.removeLeftBehind()
  assert.deepEqual(left(), [`job-${process.pid}-a1b2c3`])
})
