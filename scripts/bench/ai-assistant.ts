import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Browser, Frame } from 'playwright-core'
import { longestBlock } from '../../browser-shell/control'
import { png } from '../../school/png'
import { openClassTool } from '../../test/main-window'
import { prepareRoom, type Room } from '../../test/room'
import type { Row } from '../bench'
import { changePaintedAt, frameMs } from './changes'
import { median } from './median'
import { paintedAt } from './start'

const ANSWERS = 20
const PIECES = 40
const OPENINGS = 10
/** A picture of one colour, with as much behind it as a photo has. */
const PICTURE = Buffer.concat([png(4, 3, () => '336699'), Buffer.alloc(5_000_000, 'A photo of a question. ')])
const TITLE = 'AI 助手 - Tavrel'

async function openAssistant(room: Room): Promise<Frame> {
  const page = await openClassTool(room, 'AI助手', '课堂应用', TITLE)
  await page.locator('#model optgroup').first().waitFor({ state: 'attached' })
  return page
}

async function askFor(page: Frame, question: string) {
  await page.getByLabel('问题').fill(question)
  await page.getByLabel('问题').press('Enter')
}

async function openRoom(browser: Browser) {
  const room = await prepareRoom(browser, { loggedIn: true, args: ['--show-main-window'] })
  await room.show()
  await room.school.connected()
  return { room, page: await openAssistant(room) }
}

/** How soon a class reads what a model says. */
export async function aiAnswers(browser: Browser): Promise<Row[]> {
  const { room, page } = await openRoom(browser)
  const first = await firstWords(room, page)
  const pieces = await furtherPieces(room, page)
  await room.close()
  return [
    { name: "A model's first words until they are painted", ...first, unit: 'ms', against: 'one frame' },
    {
      name: 'The next words after 10,000 characters with 60 formulas, on a PC six times slower',
      ...pieces,
      unit: 'ms',
      against: 'one frame',
    },
  ]
}

async function firstWords(room: Room, page: Frame) {
  const [client, floor]: [number[], number[]] = [[], []]
  while (client.length < ANSWERS) {
    const answer = room.school.models.dictate()
    await askFor(page, '你好')
    await answer.asked
    await page.getByText('AI 思考中').waitFor()
    const words = `第${client.length + 1}次回答`
    const painted = changePaintedAt(page, 'conversation', words)
    // The page listens once it has answered this.
    await page.evaluate(() => {})
    const from = performance.timeOrigin + performance.now()
    answer.say(words)
    client.push((await painted) - from)
    answer.end()
    floor.push(await frameMs(page, 'send'))
  }
  return { client: median(client), floor: median(floor) }
}

async function furtherPieces(room: Room, page: Frame) {
  await page.getByRole('button', { name: '新建对话' }).click()
  await page.getByText('你好！').waitFor()
  const answer = room.school.models.dictate()
  await askFor(page, '讲详细一点')
  await answer.asked
  const words = '我们把整张纸平均分成若干份，再看涂色的有几份，这样就能写出对应的分数。'
  const paragraph = (index: number) => `${words.repeat(4)}所以 $\\frac{${index}}{${index + 7}} + x^{${index}} = y$。\n\n`
  answer.say(Array.from({ length: 60 }, (_, index) => paragraph(index + 1)).join(''))
  await page.locator('.answer svg').nth(59).waitFor()
  await wait(1000)
  const slow = await room.screen.context().newCDPSession(room.screen)
  await slow.send('Emulation.setCPUThrottlingRate', { rate: 6 })
  const [client, floor]: [number[], number[]] = [[], []]
  while (client.length < PIECES) {
    const painted = page.evaluate(
      () =>
        new Promise<number>((resolve) => {
          const undo = desktop.listen('ai-answer', () => {
            undo()
            const from = performance.now()
            requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - from)))
          })
        }),
    )
    await page.evaluate(() => {})
    answer.say(client.length % 10 === 9 ? `得 $${client.length}$。\n\n` : '再看一份，')
    client.push(await painted)
    floor.push(await frameMs(page, 'send'))
  }
  await slow.send('Emulation.setCPUThrottlingRate', { rate: 1 })
  answer.end()
  return { client: median(client), floor: median(floor) }
}

/** What a teacher's pictures cost everybody else. */
export async function aiPictures(browser: Browser): Promise<Row> {
  const { room, page } = await openRoom(browser)
  const { process } = room.client
  await page.getByLabel('AI模型').selectOption('glm-4v-school')
  const photo = join(room.userData, 'photo.jpg')
  writeFileSync(photo, PICTURE)
  for (let count = 0; count < 6; count++) {
    await page.locator('input[accept="image/*"]').setInputFiles(photo)
    await page.locator('#attached img').nth(count).waitFor()
  }
  await wait(1000)
  await longestBlock(process)
  await wait(1000)
  const floor = await longestBlock(process)
  const answer = room.school.models.dictate()
  await page.getByRole('button', { name: '发送' }).click()
  await answer.asked
  const client = await longestBlock(process)
  await room.close()
  return { name: 'Longest pause while six photos of 5 MB are asked about', client, floor, unit: 'ms', against: 'a quiet second' }
}

/** What many chats cost whoever opens the assistant. */
export async function aiChats(browser: Browser): Promise<Row> {
  const floor = await openings(browser, 1, 0)
  const client = await openings(browser, 500, 2)
  return { name: 'The assistant with 500 chats and 1,000 pictures', client, floor, unit: 'ms', against: 'one chat' }
}

/** From the press on its name until the assistant shows its chats. */
async function openings(browser: Browser, chats: number, pictures: number): Promise<number> {
  const room = await prepareRoom(browser, { loggedIn: true, args: ['--show-main-window'] })
  const folder = join(room.userData, 'ai-assistant')
  for (let id = 1; id <= chats; id++) {
    mkdirSync(join(folder, String(id)), { recursive: true })
    const at = new Date(id).toISOString()
    const messages = [{ role: 'user', content: '这道题怎么做？'.repeat(20) }]
    writeFileSync(join(folder, String(id), 'chat.json'), JSON.stringify({ title: `第${id}次`, createdAt: at, updatedAt: at, messages }))
    for (let picture = 0; picture < pictures; picture++) writeFileSync(join(folder, String(id), `${picture}.jpeg`), 'a picture')
  }
  await room.show()
  await room.school.connected()
  const shell = await room.page('dashboard-shell')
  const times: number[] = []
  while (times.length < OPENINGS) {
    await openClassTool(room, '考试大屏', '课堂应用')
    const pressedAt = await shell.evaluate(() => {
      document.querySelector<HTMLElement>('[data-v3-entry="ai"]')?.click()
      return performance.timeOrigin + performance.now()
    })
    const page = await openAssistant(room)
    await page.getByText(`#${chats} `).waitFor()
    times.push((await paintedAt(page)) - pressedAt)
  }
  await room.close()
  return median(times)
}
