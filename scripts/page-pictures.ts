import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Browser, Frame } from 'playwright-core'
import { chooseInTray } from '../browser-shell/control'
import { openClassTool } from '../test/main-window'
import { prepareRoom, type Room } from '../test/room'

const FOLDER = 'dist/pictures'
const SIZES = [
  { width: 1366, height: 768 },
  { width: 1920, height: 1080 },
  { width: 3840, height: 2160 },
]
/** How high a picture is on the sheet. */
const THUMB = 150
const SHEET = { width: 3300, height: 1000 }
const SETTLED_MS = 900
const MINUTE = 60_000

type Show = (room: Room) => unknown

const fromTray = (label: string) => (room: Room) => chooseInTray(room.client.process, label)
const tell = (name: string) => async (room: Room) => (await room.page('dashboard-shell')).evaluate((said) => desktop.tell(said), name)
const send = (message: object) => (room: Room) => room.school.broadcasts.send(message as never)
const LONG_TEXT =
  '各位同学请注意，今天下午的大扫除改到明天下午第二节课后进行，请值日的同学带好抹布和水桶，其余同学按时放学，路上注意安全，不要在校门口停留。'

/** What comes up beside the main window: a page's name, and what brings it. */
const WINDOWS: Record<string, { page: string; show: Show }> = {
  'banner short': { page: 'banner', show: send({ displayMode: 'banner', content: '请到操场集合' }) },
  'banner long': { page: 'banner', show: send({ displayMode: 'banner', content: LONG_TEXT }) },
  popup: { page: 'popup', show: send({ displayMode: 'popup', content: LONG_TEXT }) },
  fullscreen: { page: 'fullscreen', show: send({ displayMode: 'fullscreen', content: LONG_TEXT }) },
  reward: {
    page: 'student-points-reward',
    show: ({ school }) => school.rewards.celebrate('丁诺', 5, { reason: '主动擦黑板', durationSeconds: 60, showRanking: true }),
  },
  'call of a teacher': { page: 'voice-call', show: ({ school }) => school.voiceCall.ring() },
  question: { page: 'question-display', show: ({ school }) => school.questions.send('课堂练习', [0, 1, 2]) },
  'screen quiz': { page: 'desktop-quiz', show: ({ school }) => school.screenQuiz.start([0, 1]) },
  'random call': { page: 'tray-random-call', show: fromTray('随机点名') },
  'leave board': { page: 'leave-attendance-floating', show: tell('open-leave-attendance-floating') },
  'exam countdown': { page: 'exam-countdown-floating', show: tell('open-exam-countdown') },
  'exam countdown on the whole screen': { page: 'exam-countdown-fullscreen', show: tell('open-exam-countdown-fullscreen') },
  'reading aloud': {
    page: 'classroom-mode',
    show: async (room) => (await openClassTool(room, '早读', '课堂应用')).getByRole('button', { name: '开始早读' }).click(),
  },
  'smart attendance': {
    page: 'smart-attendance',
    show: async (room) => (await room.page('dashboard-shell')).evaluate(() => desktop.ask('open-smart-attendance-manual')),
  },
  // Both outlast the restart before the next one.
  shutdown: { page: 'remote-shutdown', show: ({ school }) => school.remoteControl.shutDown() },
  'app lock': { page: 'app-lock', show: ({ school }) => school.remoteControl.lock('123456') },
}

/**
 * Takes every page that a class sees at three sizes of screen into `dist/pictures`, and makes one sheet of them, on which
 * it is seen at a glance which page stands out.
 */
export async function takePagePictures(browser: Browser): Promise<void> {
  rmSync(FOLDER, { recursive: true, force: true })
  const taken = await Promise.all(SIZES.map((size) => takeAll(browser, size)))
  const [names = []] = taken
  const page = await browser.newPage({ viewport: SHEET })
  const pictures = (name: string) => SIZES.map(({ width }) => `<img src="${width}/${encodeURIComponent(name)}.png" height="${THUMB}">`)
  const cells = names.map((name) => `<figure>${pictures(name).join('')}<figcaption>${name}</figcaption></figure>`)
  const style = 'body{margin:8px;font:14px sans-serif}figure{display:inline-block;margin:4px}img{margin-right:2px;vertical-align:top}'
  writeFileSync(join(FOLDER, 'sheet.html'), `<!doctype html><meta charset="utf-8"><style>${style}</style>${cells.join('')}`)
  await page.goto(`file://${join(process.cwd(), FOLDER, 'sheet.html')}`)
  await page.screenshot({ path: join(FOLDER, 'sheet.png'), fullPage: true })
  await page.close()
  console.log(`${names.length} pages at ${SIZES.length} sizes: ${FOLDER}/sheet.png`)
  const unseen = readdirSync('dist/app/renderer')
    .filter((file) => file.endsWith('.html'))
    .map((file) => file.replace('.html', ''))
    .filter((name) => !seen.has(name))
  if (unseen.length) console.log(`Not on it: ${unseen.join(', ')}`)
}

const seen = new Set<string>()

async function takeAll(browser: Browser, size: (typeof SIZES)[number]): Promise<string[]> {
  const folder = join(FOLDER, String(size.width))
  mkdirSync(folder, { recursive: true })
  const names: string[] = []
  const open = async (options: object) => {
    const room = await prepareRoom(browser, options)
    await room.screen.setViewportSize(size)
    await room.show()
    return room
  }
  const take = async (room: Room, name: string) => {
    await wait(SETTLED_MS)
    for (const frame of room.screen.frames()) seen.add(frame.url().replace(/.*\/|\.html$/g, ''))
    await room.screen.screenshot({ path: join(folder, `${name}.png`) })
    names.push(name)
  }

  const first = await open({})
  await first.page('login')
  await take(first, 'login')
  await first.close()

  const room = await open({ loggedIn: true, windows: true, args: ['--show-main-window'] })
  await room.school.connected()
  await walkMainWindow(room, (name) => take(room, name))
  for (const [name, { page, show }] of Object.entries(WINDOWS)) {
    await room.restart()
    await room.school.connected()
    try {
      await room.page('dashboard-shell')
      await show(room)
      await room.screen.locator(`iframe[data-page="${page}"]`).waitFor({ timeout: MINUTE / 4 })
      await take(room, name)
    } catch (error) {
      console.warn(`No picture of ${name} at ${size.width}:`, (error as Error).message.split('\n')[0])
    }
  }
  await room.close()
  return names
}

/** Opens every tool and every tab of the settings, as somebody would who presses one button after the other. */
async function walkMainWindow(room: Room, take: (name: string) => Promise<void>): Promise<void> {
  const shell = await room.page('dashboard-shell')
  const areas = shell.locator('#v3-primary').getByRole('button')
  for (let place = 0; place < (await areas.count()); place++) {
    const area = areas.nth(place)
    const name = (await area.innerText()).trim()
    if (['退出', '拨打老师', ''].includes(name)) continue
    await area.click()
    await wait(SETTLED_MS)
    if (name === '设置中心') await walkSettings(shell, take)
    else await eachTab(shell, name, take)
  }
}

async function walkSettings(shell: Frame, take: (name: string) => Promise<void>): Promise<void> {
  const frame = await (await shell.waitForSelector('iframe:not([inert])')).contentFrame()
  const categories = frame?.getByRole('tab')
  for (let place = 0; place < ((await categories?.count()) ?? 0); place++) {
    const category = categories?.nth(place)
    const name = (await category?.innerText())?.trim().split('\n')[0]
    await category?.click()
    await wait(SETTLED_MS)
    await eachTab(shell, `设置 ${name}`, take)
  }
}

async function eachTab(shell: Frame, area: string, take: (name: string) => Promise<void>): Promise<void> {
  const tabs = shell.getByRole('tab')
  const count = await tabs.count()
  if (!count) return take(area)
  for (let place = 0; place < count; place++) {
    const tab = tabs.nth(place)
    const name = (await tab.innerText()).trim()
    await tab.click()
    await take(`${area} ${name}`.replaceAll('/', '-'))
  }
}
