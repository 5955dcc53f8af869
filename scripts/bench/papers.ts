import { createHash, randomUUID } from 'node:crypto'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Browser, Frame } from 'playwright-core'
import type { PaperGradingBridge } from '../../app/paper-grading/shared/channels'
import { longestBlock } from '../../browser-shell/control'
import { lay, playDocumentCamera } from '../../test/document-camera'
import { prepareRoom, type Room } from '../../test/room'
import type { Row } from '../bench'
import { median } from './median'
import { grownMegabytes } from './memory'

declare const paperGrading: PaperGradingBridge
declare const stand: { lay(sheet: number, codes: []): number }

/** About a year of one class. */
const PAPERS = 5000
const PHOTOS = 15
const PHOTO_BYTES = 500_000
const SHEETS = 7

/** What the page costs that a class has once opened: in memory, and by what it does while nobody sees it. */
export async function gradingPage(browser: Browser): Promise<Row[]> {
  const room = await prepareRoom(browser, { loggedIn: true, args: ['--show-main-window'] })
  await playDocumentCamera(room)
  await room.show()
  const shell = await room.page('dashboard-shell')
  const page = await room.screen.context().newCDPSession(room.screen)
  await page.send('Performance.enable', { timeDomain: 'threadTicks' })
  /** How long all pages on the screen have worked so far. */
  const busyMs = async () => {
    const { metrics } = await page.send('Performance.getMetrics')
    return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0) * 1000
  }
  const inTenSeconds = async () => {
    await wait(3000)
    const before = await busyMs()
    await wait(10_000)
    return (await busyMs()) - before
  }
  await shell.locator('#v3-primary').getByRole('button', { name: '课堂应用' }).click()
  const without = await inTenSeconds()
  const grown = await grownMegabytes(() => openGrading(room))
  await shell.getByRole('tab', { name: '早读' }).click()
  const hidden = await inTenSeconds()
  await room.close()

  const empty = await prepareRoom(browser, { main: 'scripts/bench/empty-banner.js' })
  await empty.show()
  const bare = await grownMegabytes(() => void empty.client.process.send('open'))
  await empty.close()
  return [
    { name: 'Memory of the page for papers', client: grown, floor: bare, unit: 'MB', against: 'an empty window' },
    {
      name: 'All pages in ten seconds, with that one hidden',
      client: hidden,
      floor: without,
      unit: 'ms',
      against: 'the same before it was opened',
    },
  ]
}

/** How soon papers are photographed, safe and found again, where a class has kept thousands. */
export async function papers(browser: Browser): Promise<Row[]> {
  const room = await prepareRoom(browser, { loggedIn: true, args: ['--show-main-window'] })
  fillArchive(room)
  await playDocumentCamera(room)
  await room.show()
  // The first time ever, all of them are read once.
  await openArchive(await openGrading(room))
  await room.restart()
  const page = await openGrading(room)
  const { process } = room.client
  await longestBlock(process)
  const [first, again] = [await openArchive(page), await openArchive(page)]
  const reading = await longestBlock(process)

  const kept: number[] = []
  const floor: number[] = []
  // The way to the main process belongs to the browser shell, and so to both.
  while (kept.length < PHOTOS) {
    const { took, way } = await keepPhoto(page, kept.length)
    kept.push(took)
    floor.push(way + (await writeAlone(room.userData, floor.length)))
  }
  const keeping = await longestBlock(process)
  await wait(1000)
  const quiet = await longestBlock(process)

  const still = await photographSheets(page)
  const slow = await room.screen.context().newCDPSession(room.screen)
  await slow.send('Emulation.setCPUThrottlingRate', { rate: 6 })
  const stillSlowly = await photographSheets(page)
  await room.close()

  const gate = { floor: 1200, unit: 'ms', against: "the gate's own looks" } as const
  const list = { floor: 0, unit: 'ms', against: 'nothing' } as const
  return [
    {
      name: `A photo until it is safe, beside ${PAPERS} papers`,
      client: median(kept),
      floor: median(floor),
      unit: 'ms',
      against: 'sending and writing it alone',
    },
    { name: 'The list of all papers, for the first time', client: first, ...list },
    { name: '… and again', client: again, ...list },
    { name: 'Longest pause meanwhile', client: Math.max(reading, keeping), floor: quiet, unit: 'ms', against: 'a quiet second' },
    { name: 'A sheet that lies still until it is photographed', client: still, ...gate },
    { name: '… on a PC six times slower', client: stillSlowly, ...gate },
  ]
}

function fillArchive({ school, userData }: Room): void {
  const { protocol, hostname, port } = new URL(school.origin)
  const address = `${protocol}//${hostname}:${port}`
  const key = createHash('sha256')
    .update(JSON.stringify([address, String(school.classId)]))
    .digest('hex')
  const folder = join(userData, 'student-paper-records', key, 'papers')
  mkdirSync(folder, { recursive: true })
  const words = '同分母分数相加，分母不变，只把分子相加。'.repeat(180)
  const analysis = { score: 8, uncertain: false, feedback: words, transcription: words, annotations: [], steps: [] }
  const task = {
    id: 'task',
    title: '第三单元练习',
    subject: '数学',
    questionText: words,
    referenceAnswer: '',
    rubric: '',
    options: [],
    maxScore: 10,
  }
  for (let order = 1; order <= PAPERS; order++) {
    const id = randomUUID()
    const student = {
      id: String(school.classId * 100 + (order % 46) + 1),
      name: `同学${order % 46}`,
      schoolName: '',
      seatNumber: '',
      classId: '',
    }
    const createdAt = new Date(Date.now() - (PAPERS - order) * 3_600_000).toISOString()
    const paper = { id, order, student, task, analysis, createdAt, mode: 'ai', status: 'ai_graded', sessionId: '', archived: true }
    const beside = { classId: String(school.classId), cloudId: String(order), deliveryStatus: 'uploaded', identitySource: 'teacher' }
    const photo = `${createHash('sha256').update(id).digest('hex')}.jpg`
    writeFileSync(
      join(folder, `${id}.json`),
      JSON.stringify({ ...paper, ...beside, photo, imageHash: '', revisions: [{ at: createdAt, model: '', analysis }] }),
    )
  }
}

async function openGrading(room: Room): Promise<Frame> {
  await room.school.connected()
  const shell = await room.page('dashboard-shell')
  await shell.locator('#v3-primary').getByRole('button', { name: '课堂应用' }).click()
  await shell.getByRole('tab', { name: '作业批改 / 收集' }).click()
  const page = await room.page('ai-grading')
  await page.getByText('预览中').waitFor()
  return page
}

/** From the press until the list is drawn. */
const openArchive = (page: Frame) =>
  page.evaluate(async () => {
    const press = (name: string) => [...document.querySelectorAll('button')].find(({ textContent }) => textContent === name)?.click()
    press('连续收卷')
    await new Promise((resolve) => setTimeout(resolve, 1000))
    const from = performance.now()
    press('批改记录')
    while (!document.querySelector('.archive-list .list button')) await new Promise(requestAnimationFrame)
    return performance.now() - from
  })

const keepPhoto = (page: Frame, number: number) =>
  page.evaluate(
    async ({ bytes, number }) => {
      const { requests } = paperGrading
      const context = await requests.context({})
      if (!context.success) throw new Error(context.message)
      if (!context.data.task) await requests.external({})
      const content = Array.from({ length: bytes }, (_, at) => String.fromCharCode((at * 31 + number * 7) % 251)).join('')
      const image = `data:image/jpeg;base64,${btoa(`\xff\xd8\xff${content}`)}`
      // Only to be refused.
      const started = performance.now()
      await requests.recognize({ image, model: '' })
      const from = performance.now()
      const kept = await requests.submit({ image, studentId: context.data.students[0]?.id, identityConfirmed: true, mode: 'teacher' })
      if (!kept.success) throw new Error(kept.message)
      return { took: performance.now() - from, way: from - started }
    },
    { bytes: PHOTO_BYTES, number },
  )

/** A photo and its record, each until the disk has it. */
async function writeAlone(folder: string, number: number): Promise<number> {
  const [photo, record] = [Buffer.alloc(PHOTO_BYTES, number), Buffer.alloc(2000, number)]
  const path = join(folder, 'alone')
  const from = performance.now()
  for (const bytes of [photo, record]) {
    const file = await open(path, 'w')
    await file.writeFile(bytes)
    await file.sync()
    await file.close()
  }
  const took = performance.now() - from
  rmSync(path)
  return took
}

/** From the moment at which a sheet lies there until its photo is taken. */
async function photographSheets(page: Frame): Promise<number> {
  await page.getByRole('button', { name: '连续收卷' }).click()
  await page.getByRole('button', { name: '拍照收集', exact: true }).click()
  await page.getByText(/启动前请保持展台空置|空展台已就绪/).waitFor()
  await page.getByRole('button', { name: '启动拍照收集' }).click()
  const times: number[] = []
  while (times.length < SHEETS) {
    await page.getByText('请放上作业').waitFor()
    times.push(
      await page.evaluate(async (sheet) => {
        const from = stand.lay(sheet, [])
        // While one photo is on its way, nobody takes another one.
        const button = [...document.querySelectorAll('button')].find(({ textContent }) => textContent === '手动拍照')
        while (!button?.disabled) await new Promise((resolve) => setTimeout(resolve, 5))
        return performance.now() - from
      }, times.length + 1),
    )
    await lay(page, 0)
  }
  await page.getByRole('button', { name: '结束收取' }).click()
  await page.getByText(/已保存 \d+ 份作业记录/).waitFor()
  return median(times)
}
