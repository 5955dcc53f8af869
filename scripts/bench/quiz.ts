import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { Agent, request } from 'node:http'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Browser } from 'playwright-core'
import type { QuizSnapshot } from '../../app/quiz/shared/channels'
import type { QuizQuestion } from '../../app/quiz/shared/quiz'
import { longestBlock } from '../../browser-shell/control'
import { prepareRoom, type Room } from '../../test/room'
import type { Row } from '../bench'
import { classroomNode } from '../classroom-pc.mjs'
import { median } from './median'

const DEVICES = 60
const ACTIVITIES = 100
const QUESTIONS = 30
const TURNS = 8
/** As many as sixty devices send in two minutes. */
const REPORTS = 2400

/** What a class waits for when all of it answers at once, and what its devices cost while nobody does. */
export async function quiz(browser: Browser): Promise<Row[]> {
  const room = await prepareRoom(browser, { loggedIn: true })
  await room.show()
  await room.school.connected()
  const { scope } = await (await openConsole(room)).ask<QuizSnapshot>('wireless-quiz-read')
  await room.stop()
  writeRecords(join(room.userData, 'wireless-quiz'), scope?.key ?? '')
  await room.restart()
  await room.school.connected()

  const console = await openConsole(room)
  await console.ask('wireless-quiz-receiver', { enabled: true })
  const { answerDevices } = room.school
  await answerDevices.switchOn(DEVICES)
  const { hardware } = await console.ask<QuizSnapshot>('wireless-quiz-read')
  for (const { id } of hardware.discovered) await console.ask('wireless-quiz-hardware', { action: 'bind', id })
  await answerDevices.report()

  const bare = spawn(classroomNode() ?? process.execPath, [join('scripts', 'bench', 'bare-receiver.js')], {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  })
  const [port] = (await once(bare, 'message')) as [number]
  const tellBare = createTeller(port)

  const [receipts, floors, seen, pauses, quiet]: number[][] = [[], [], [], [], []]
  const { process: client } = room.client
  for (let turn = 1; turn <= TURNS; turn++) {
    const wish = { number: `${turn}`, mode: 'single', keys: [...'ABCD'], source: 'number', sourceId: '', policy: 'last', duration: 0 }
    await console.ask('wireless-quiz-control', { action: 'start', payload: wish })
    await answerDevices.report()
    await longestBlock(client)
    await wait(1000)
    quiet?.push(await longestBlock(client))
    const answered = console.page.getByText(`${DEVICES}`, { exact: true }).first().waitFor()
    receipts?.push(await slowest(answerDevices.all().map((device) => () => device.press('1'))))
    const last = performance.now()
    await answered
    seen?.push(performance.now() - last)
    pauses?.push(await longestBlock(client))
    await console.ask('wireless-quiz-control', { action: 'stop' })
    floors?.push(
      await slowest(
        answerDevices.all().map(
          ({ id }) =>
            () =>
              tellBare({ deviceId: id, answer: 'A', eventId: `${turn}` }),
        ),
      ),
    )
  }

  const before = processorTime(client.pid ?? 0)
  for (let report = 0; report < REPORTS / DEVICES; report++)
    await Promise.all(answerDevices.all().map((device) => device.post('heartbeat')))
  const reports = processorTime(client.pid ?? 0) - before
  const bareBefore = processorTime(bare.pid ?? 0)
  for (let report = 0; report < REPORTS / DEVICES; report++) {
    await Promise.all(answerDevices.all().map(({ id }) => tellBare({ deviceId: id, token: 'x'.repeat(48) })))
  }
  const bareReports = processorTime(bare.pid ?? 0) - bareBefore
  bare.kill()
  await room.close()
  return [
    {
      name: `${DEVICES} devices answer at once, until the last has its receipt`,
      client: median(receipts ?? []),
      floor: median(floors ?? []),
      unit: 'ms',
      against: 'a bare server that keeps them',
    },
    {
      name: '… and from there until all are on the screen',
      client: median(seen ?? []),
      floor: 250,
      unit: 'ms',
      against: 'what a class notices',
    },
    {
      name: '… the longest pause of everything else meanwhile',
      client: median(pauses ?? []),
      floor: median(quiet ?? []),
      unit: 'ms',
      against: 'a quiet second',
    },
    { name: `Processor time for ${REPORTS} reports of devices`, client: reports, floor: bareReports, unit: 'ms', against: 'a bare server' },
  ]
}

async function openConsole(room: Room) {
  const shell = await room.page('dashboard-shell')
  await shell.evaluate(() => desktop.tell('open-quiz-esp32'))
  const page = await room.page('quiz-full')
  // A full screen belongs to the question alone.
  await page.evaluate(() => desktop.ask('wireless-quiz-window', { action: 'fullscreen', enabled: false }))
  return {
    page,
    async ask<Data>(name: string, said?: unknown): Promise<Data> {
      const reply = (await page.evaluate(([name, said]) => desktop.ask(name as string, said), [name, said])) as {
        data: Data
        message?: string
      }
      if (reply.message) throw new Error(reply.message)
      return reply.data
    },
  }
}

/** As an earlier version has left it. */
function writeRecords(folder: string, key: string): void {
  const participants = Array.from({ length: DEVICES }, (_, index) => {
    const id = `TVR-DEVICE-${String(index + 1).padStart(3, '0')}`
    return {
      id,
      deviceId: id,
      name: `${index + 1}`,
      person: `第${index + 1}位同学`,
      studentId: `${index}`,
      bindingType: 'student',
      groupName: '',
    }
  })
  const answers = Object.fromEntries(
    participants.map(({ id, name, person, studentId }) => [
      id,
      { deviceId: id, name, person, studentId, answer: 'A', eventId: `event-${id}`, receivedAt: 1 },
    ]),
  )
  const questionOf = (activityId: string, index: number): Partial<QuizQuestion> => ({
    ...{
      id: `${activityId}-${index}`,
      activityId,
      number: `${index}`,
      mode: 'single',
      keys: [...'ABCD'],
      status: 'ended',
      source: 'number',
    },
    ...{ sourceId: '', policy: 'last', startedAt: 1, deadline: null, correctAnswer: 'A', answers },
    participants: participants as QuizQuestion['participants'],
  })
  const activities = Array.from({ length: ACTIVITIES }, (_, index) => {
    const id = `activity-${index}`
    return { id, title: `第${index}节`, createdAt: index, questions: Array.from({ length: QUESTIONS }, (_, at) => questionOf(id, at)) }
  })
  mkdirSync(folder, { recursive: true })
  writeFileSync(
    join(folder, `class-${key}.json`),
    JSON.stringify({ devices: {}, activities: [...activities, { id: 'now', title: '', createdAt: 1, questions: [] }], current: null }),
  )
}

function createTeller(port: number) {
  const agent = new Agent({ keepAlive: true })
  return async (said: object): Promise<void> => {
    const body = JSON.stringify(said)
    const asked = request({ host: '127.0.0.1', port, method: 'POST', agent, headers: { 'Content-Length': Buffer.byteLength(body) } })
    asked.end(body)
    const [response] = await once(asked, 'response')
    response.resume()
    await once(response, 'end')
  }
}

async function slowest(sends: (() => Promise<unknown>)[]): Promise<number> {
  const times = await Promise.all(
    sends.map(async (send) => {
      const before = performance.now()
      await send()
      return performance.now() - before
    }),
  )
  return Math.max(...times)
}

/** In milliseconds, since the process began. */
function processorTime(pid: number): number {
  const [, user = '0', system = '0'] = /\) (?:\S+ ){11}(\d+) (\d+)/.exec(readFileSync(`/proc/${pid}/stat`, 'utf8')) ?? []
  return (Number(user) + Number(system)) * 10
}
